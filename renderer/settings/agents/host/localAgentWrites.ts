/*
 * Implements the agent writes for the window's own host on top of the shared settings store. Most
 * changes go into the store first and are then flushed, and a failed flush undoes them and passes
 * the error on. Creating a profile and setting its environment work the other way round: the host
 * answers first, and its profile is then put into the store.
 */
import { useAgentDiscoveryStore } from '../../../agents/statuses/useAgentDiscoveryStore.ts'
import { type AgentProfile, agentProfileKind } from '../../../contracts/records/agents/agentProfile.ts'
import { agentChanges } from '../../../contracts/settings/changes/agentChanges.ts'
import { withoutKey } from '../../../contracts/settings/collections.ts'
import type { AgentSettings } from '../../../contracts/settings/machineSettings.ts'
import type { FlushOptions } from '../../../contracts/settings/settingsSync.ts'
import {
  applyDesktopSettingsPatch,
  flushSharedSettings,
  readSharedSettings,
  useSharedSettingsStore,
} from '../../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../../frame/text/t.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { type AgentWrites, givenChanges, mergeHiddenModels } from './agentWrites.ts'

/**
 * Call it anew for each access, since a state kept across an `await` can be outdated.
 */
const store = useSharedSettingsStore.getState

/**
 * Writes to this window's own host. Changes show immediately and are rolled back if the host refuses them.
 */
export const localAgentWrites: AgentWrites = {
  setHiddenModels(lists) {
    // The setter takes the complete record, so the changed lists are merged into the stored ones:
    // `codex: ['old']` and a change to `claude` give a record with both.
    const before = store().hiddenModels
    store().setHiddenModels(mergeHiddenModels(before, lists))
    return flushOrUndo(() => store().setHiddenModels(before))
  },
  setAgentSetting: (kind, key, value) => saveLocalAgentSettings(kind, { [key]: value }),
  saveAgentSettings: saveLocalAgentSettings,
  setAgentDisabled(kind, disabled) {
    // Keeps the former state instead of assuming the opposite of `disabled`. Disabling an agent
    // that is already disabled must leave it disabled after a failure.
    const before = store().disabledAgents.includes(kind)
    store().setAgentDisabled(kind, disabled)
    return flushOrUndo(() => store().setAgentDisabled(kind, before))
  },
  // Needs no rollback, because `keepProfile` isn't reached if the host refuses.
  createProfile: (payload) => callHost('createProfile', payload).then(keepProfile),
  setProfileEnvironment: (change) => callHost('setProfileEnvironment', change).then(keepProfile),

  async updateProfile(instanceId, changes, { flush = true } = {}) {
    const before = requireProfile(instanceId)
    // Without `givenChanges`, an undefined field would overwrite the former value: `{ displayName:
    // 'Office', config: undefined }` would lose the config.
    const profile = { ...before, ...givenChanges(changes) }
    store().setAgentInstance(profile)
    // With `flush: false`, the profile is returned as soon as the store has it, and a later
    // failure to save isn't rolled back here.
    if (flush) await flushOrUndo(() => store().setAgentInstance(before))
    return profile
  },

  async removeProfile(instanceId) {
    // Must come before the removal, after which the profile can no longer be looked up.
    const kind = agentProfileKind(requireProfile(instanceId))
    const before = readSharedSettings()
    // Removing a profile can affect several settings. The rollback restores the ones named here
    // from the snapshot and leaves the rest alone, as they may have changed since.
    const touched = Object.keys(agentChanges.removeAgentInstance(before, instanceId))
    store().removeAgentInstance(instanceId)
    await flushOrUndo(() =>
      applyDesktopSettingsPatch(
        Object.fromEntries(Object.entries(before).filter(([key]) => touched.includes(key))),
      ),
    )
    // Reached only after a successful flush, so a refused removal keeps the agent's status.
    useAgentDiscoveryStore.getState().removeAgentStatus(kind)
  },
}

/**
 * Saves several values of one agent and rolls them back one by one. With `{ kept: true }` stored
 * and `{ kept: false, added: true }` refused, `kept` is set to true again and `added` is removed,
 * because it had no former value.
 */
export async function saveLocalAgentSettings(
  kind: string,
  values: AgentSettings,
  options: FlushOptions = { requireSuccess: true },
): Promise<void> {
  const before = store().agentSettings[kind] ?? {}
  for (const [key, value] of Object.entries(values)) store().setAgentSetting(kind, key, value)
  try {
    await flushSharedSettings(options)
  } catch (error) {
    for (const [key, value] of Object.entries(values)) {
      // Read again in each round, because the last branch writes the whole record back and would
      // otherwise revive values that an earlier round has just rolled back.
      const { agentSettings } = store()
      // Don't roll back a value that the user has changed again while it was being saved.
      if (agentSettings[kind]?.[key] !== value) continue
      const former = before[key] ?? (typeof value === 'string' ? '' : undefined)
      if (former !== undefined) store().setAgentSetting(kind, key, former)
      else store().setAgentSettings({ ...agentSettings, [kind]: withoutKey(agentSettings[kind], key) })
    }
    throw error
  }
}

/**
 * Expects the change to be in the store already. The error is thrown again after the undo, so that
 * the caller's promise rejects.
 */
async function flushOrUndo(undo: () => void): Promise<void> {
  try {
    await flushSharedSettings({ requireSuccess: true })
  } catch (error) {
    undo()
    throw error
  }
}

function keepProfile(profile: AgentProfile): AgentProfile {
  store().setAgentInstance(profile)
  return profile
}

/**
 * Callers use this before they touch the store, so an unknown id throws without changing anything.
 */
function requireProfile(instanceId: string): AgentProfile {
  const profile = store().agentInstances[instanceId]
  if (profile) return profile
  throw new Error(t('This profile no longer exists.'))
}

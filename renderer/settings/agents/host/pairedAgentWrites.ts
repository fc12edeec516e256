/*
 * Carries out edits to one paired host's agent settings in two ways. Hidden models, per-agent
 * settings and the list of disabled agents are passed to `updateHostSettings` as functions that
 * derive the new value from the settings they receive. Profile changes are sent as commands
 * through `commandRemoteAgentProfiles`, which queues them per host.
 */
import type { AgentProfileCommand } from '../../../contracts/records/agents/agentProfileCommand.ts'
import { withMembership } from '../../../contracts/settings/collections.ts'
import { t } from '../../../frame/text/t.ts'
import { updateHostSettings } from '../../../remote/settings/hostSettings.ts'
import { type AgentWrites, givenChanges, mergeHiddenModels } from './agentWrites.ts'
import { commandRemoteAgentProfiles } from './remoteAgentProfiles.ts'

/**
 * Writes to a paired host. Loads the host's settings before each change, so that changes by other devices
 * aren't overwritten.
 */
export function pairedAgentWrites(hostId: string): AgentWrites {
  // Picks the changed profile out of the answer, which holds profiles by instance id. If it's
  // absent there, the caller gets an error instead of undefined.
  async function command(instanceId: string, sent: AgentProfileCommand) {
    const profile = (await commandRemoteAgentProfiles(hostId, sent)).profiles[instanceId]
    if (profile) return profile
    throw new Error(t('This profile no longer exists.'))
  }
  // Merges on two levels, so the other agent kinds and the other keys of this kind keep their
  // values.
  const saveAgentSettings: AgentWrites['saveAgentSettings'] = (kind, values) =>
    updateHostSettings(hostId, ({ agentSettings }) => ({
      agentSettings: { ...agentSettings, [kind]: { ...agentSettings[kind], ...values } },
    }))

  return {
    setHiddenModels: (lists) =>
      updateHostSettings(hostId, ({ hiddenModels }) => ({
        hiddenModels: mergeHiddenModels(hiddenModels, lists),
      })),
    setAgentSetting: (kind, key, value) => saveAgentSettings(kind, { [key]: value }),
    saveAgentSettings,
    // Returns undefined instead of a change if the list already matches: disabling a listed kind
    // compares true with true.
    setAgentDisabled: (kind, disabled) =>
      updateHostSettings(hostId, ({ disabledAgents }) =>
        disabledAgents.includes(kind) === disabled
          ? undefined
          : { disabledAgents: withMembership(disabledAgents, kind, disabled) },
      ),
    createProfile: (payload) => command(payload.id, { kind: 'create', payload }),
    updateProfile: (instanceId, changes) =>
      command(instanceId, { kind: 'update', instanceId, ...givenChanges(changes) }),
    setProfileEnvironment: (change) => command(change.instanceId, { kind: 'set-environment', ...change }),
    // Doesn't use `command`, which would throw as soon as the removed profile is absent from the
    // answer.
    async removeProfile(instanceId) {
      await commandRemoteAgentProfiles(hostId, { kind: 'remove', instanceId })
    },
  }
}

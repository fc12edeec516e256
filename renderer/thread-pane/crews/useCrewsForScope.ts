/*
 * Reads and changes the saved crews of one machine, whether they sit in this app's shared settings
 * or in those of a remote host. A scope key is split into a host, which picks the settings object,
 * and a distro, which picks the list inside it. The hook gives components a live list together
 * with the actions, while the plain functions read the current state once. Changes to the `local`
 * scope go through the store's own actions, and the other scopes share one path that computes a
 * new list and writes it only if the data differ.
 */
import { useMemo } from 'react'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { machineKeyOf, parseMachineKey } from '../../contracts/helpers/machineKey.ts'
import { mergeEdit } from '../../contracts/helpers/mergeEdit.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import type { Crew } from '../../contracts/records/threads/threadConfig.ts'
import { withCrew, withCrewLastUsedAt } from '../../contracts/settings/crewList.ts'
import { flushSharedSettings, useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { noteFailedCall, withdrawReports } from '../../runtime/failureReports.ts'
import {
  hostSettingsIfCurrent,
  updateHostSettings,
  useHostSettings,
} from '../../remote/settings/hostSettings.ts'

/*
 * Each machine has its own saved crews, so `scope` is the machine's key. An invalid scope has no crews, and
 * none can be added to it.
 */

export type CrewLibrary = {
  upsertCrew: (crew: Crew) => void
  /**
   * Resolves to whether the crew was saved. A full list accepts no new one. `opened` is the crew as it was
   * when the user began to edit it. Changes made elsewhere since then are kept.
   */
  saveCrew: (crew: Crew, opened?: Crew) => Promise<boolean>
  deleteCrew: (id: string) => void
  setCrewFavorite: (id: string, favorite: boolean) => void
  setCrewLastUsedAt: (id: string, time: number | null) => void
}

type CrewSettings = { crews?: Crew[]; wslCrews?: Record<string, Crew[]> }

/**
 * One shared array, because `listIn` also returns it from inside a store selector. A new `[]` on
 * each call would look like a changed value every time the selector runs.
 */
const noCrews: Crew[] = []

export function useCrewsForScope(scope = 'local'): CrewLibrary & { crews: Crew[]; ready: boolean } {
  const { valid, host, distro } = crewScopeOf(scope)
  // Undefined for a remote or invalid scope, so this machine's crews are never shown for another
  // one. While a remote host's settings are unknown, both sources are undefined, and `ready` is
  // false.
  const local = useSharedSettingsStore((settings) => (valid && !host ? listIn(settings, distro) : undefined))
  const crews = listIn(useHostSettings(host)?.settings, distro) ?? local
  return useMemo(
    () => ({ ...getCrewLibrary(scope), crews: crews ?? noCrews, ready: crews !== undefined }),
    [scope, crews],
  )
}

export function getCrewsForScope(scope: string): Crew[] {
  const { valid, host, distro } = crewScopeOf(scope)
  return (
    (valid && listIn(host ? hostSettingsIfCurrent(host) : useSharedSettingsStore.getState(), distro)) ||
    noCrews
  )
}

export function getCrewLibrary(scope: string): CrewLibrary {
  if (scope === 'local') {
    const { upsertCrew, deleteCrew, setCrewFavorite, setCrewLastUsedAt } = useSharedSettingsStore.getState()
    const saveCrew = async (crew: Crew, opened?: Crew) => {
      // Read before the upsert, because this list is both the base for the merge and what is put
      // back if the flush fails.
      const { crews: before, setCrews } = useSharedSettingsStore.getState()
      upsertCrew(onLatest(before, crew, opened))
      try {
        await flushSharedSettings({ requireSuccess: true })
      } catch (error) {
        setCrews(before)
        showFailure(error)
        return false
      }
      // Looks the crew up again, because the upsert gives no sign of whether the list took it.
      return isStored(scope, crew)
    }
    return { upsertCrew, saveCrew, deleteCrew, setCrewFavorite, setCrewLastUsedAt }
  }
  const saveCrew = async (crew: Crew, opened?: Crew) =>
    (await changeCrews(scope, crew.id, (crews) => withCrew(crews, onLatest(crews, crew, opened)))) &&
    isStored(scope, crew)
  return {
    saveCrew,
    // Passes no `opened`, so the given crew is stored as it is, without a merge.
    upsertCrew: (crew) => void saveCrew(crew),
    deleteCrew: (id) => void changeCrews(scope, id, (crews) => crews.filter((crew) => crew.id !== id)),
    setCrewFavorite: (id, favorite) =>
      void changeCrews(scope, id, (crews) =>
        crews.map((crew) => (crew.id === id ? { ...crew, favorite } : crew)),
      ),
    setCrewLastUsedAt: (id, time) =>
      void changeCrews(scope, id, (crews) => withCrewLastUsedAt(crews, id, time)),
  }
}

/**
 * Merges only if `opened` is given and the list still has a crew with this id. A new crew, or one
 * deleted since the editor opened, is stored as edited.
 */
function onLatest(crews: readonly Crew[], edited: Crew, opened: Crew | undefined): Crew {
  const latest = opened && crews.find(({ id }) => id === edited.id)
  return latest ? mergeEdit(opened, edited, latest) : edited
}

/** Returns the key of the machine on which a thread or project works. Saved crews belong to that machine. */
export function crewScopeFor(location: ProjectLocation | undefined, hostId: string | undefined): string {
  return location ? machineKeyOf({ ...location, remoteServerId: hostId ?? location.remoteServerId }) : 'local'
}

/**
 * An invalid key yields neither host nor distro, just like the local machine, so readers must
 * check `valid` to tell the two apart.
 */
export function crewScopeOf(scope: string): { valid: boolean; host?: string; distro?: string } {
  const machine = parseMachineKey(scope)
  return {
    valid: machine !== undefined,
    host: machine?.host === 'remote' ? machine.desktopId : undefined,
    distro: machine?.env.kind === 'wsl' ? machine.env.distro : undefined,
  }
}

/** Returns false if the change failed, after showing the error. */
async function changeCrews(scope: string, id: string, update: (crews: Crew[]) => Crew[]): Promise<boolean> {
  const { host, distro } = crewScopeOf(scope)
  // Gives undefined when the update leaves the data the same, which spares a write. An absent list
  // counts as empty.
  const changedIn = (settings: CrewSettings) => {
    const before = listIn(settings, distro) ?? noCrews
    const after = update(before)
    return isSameData(before, after) ? undefined : after
  }
  if (!host) {
    const settings = useSharedSettingsStore.getState()
    const crews = changedIn(settings)
    // Writes only WSL lists. An invalid scope has no distro, so nothing is written although the
    // result is true, and `saveCrew` then gets its false from `isStored`.
    if (distro && crews) settings.setWslCrews(distro, crews)
    return true
  }
  const call = { name: 'changeCrews', args: [scope, id] }
  try {
    await updateHostSettings(host, (settings) => {
      const crews = changedIn(settings)
      if (!crews) return undefined
      // Comes after the check for a change, so deleting a crew that isn't there raises no error on
      // a host without crews. The throw lands in the catch below, which shows it.
      if (!listIn(settings, distro))
        throw new Error(t("This machine doesn't support crews yet. Update Quorvane there."))
      // The spread keeps the lists of the machine's other distros.
      return distro ? { wslCrews: { ...settings.wslCrews, [distro]: crews } } : { crews }
    })
    withdrawReports(call)
    return true
  } catch (error) {
    noteFailedCall(error, call)
    showFailure(error)
    return false
  }
}

/** Undefined if the settings are unknown, or if the host doesn't support crews. */
function listIn(settings: CrewSettings | undefined, distro: string | undefined): Crew[] | undefined {
  // For a distro, a missing `wslCrews` means unknown or unsupported, but a `wslCrews` without this
  // distro means an empty list.
  return distro ? settings?.wslCrews && (settings.wslCrews[distro] ?? noCrews) : settings?.crews
}

const isStored = (scope: string, { id }: Crew) => getCrewsForScope(scope).some((crew) => crew.id === id)

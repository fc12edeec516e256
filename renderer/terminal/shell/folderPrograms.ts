import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { t } from '../../frame/text/t.ts'
import { callHost } from '../../runtime/bridge.ts'
import { isTransientHostError } from '../../runtime/client/errors.ts'
import { adoptShell, adoptTab } from './adoptShell.ts'
import { readProgram } from './mayEndShells.ts'
import type { ShellTab } from './shellTabs.ts'
import { closeShells } from './startShell.ts'
import { useShellTabStore } from './useShellTabStore.ts'

/** A program that runs in a terminal, possibly one that was opened on another device. */
export type FolderProgram = { shellId: string; name: string; hostKey: string | undefined }

/**
 * Lists what runs in the terminals of a folder. Tell the user before you close these terminals, because the
 * programs end with them. Empty if the host is too old to list them. Rejects if it can't be reached.
 */
export async function listFolderPrograms(projectLocation: ProjectLocation): Promise<FolderProgram[]> {
  const answer = await callHost('listShellPrograms', { projectLocation }).catch((error: unknown) => {
    if (isTransientHostError(error)) throw error
    return undefined
  })
  return (answer?.programs ?? []).map(({ shellId, program }) => ({
    shellId,
    name: program || unknownProgram(),
    hostKey: projectLocation.remoteServerId,
  }))
}

/**
 * Returns the names of what runs in this client's terminals that are about to be closed. Leaves out terminals
 * whose host doesn't answer.
 */
export async function namePrograms(isClosing: (tab: ShellTab) => boolean): Promise<string[]> {
  const tabs = useShellTabStore.getState().tabs.filter(isClosing)
  tabs.forEach(adoptTab)
  const shellIds = tabs.flatMap(({ id, splitId }) => (splitId ? [id, splitId] : [id]))
  const programs = await Promise.all(shellIds.map(readProgram))
  return programs.flatMap((program) => (typeof program === 'string' ? program || unknownProgram() : []))
}

const unknownProgram = () => t('Unknown program')

/** Ends programs after the user has agreed to that. */
export function endFolderPrograms(programs: readonly FolderProgram[]): Promise<void> {
  for (const { shellId, hostKey } of programs) adoptShell(shellId, hostKey)
  return closeShells(programs.map(({ shellId }) => shellId))
}

/** The heading for these programs in a question. */
export const stoppedPrograms = () => t('Programs in its terminals that will be stopped')

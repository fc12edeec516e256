import { git, gitSucceeds, runGit } from './git.ts'

/* Clients know these sentences and translate them. */
export const STASH_CONFLICTS =
  'Your stashed changes conflict with the pulled ones. Resolve the conflicts to finish.'
export const STASH_PRESERVED = 'Your local changes are still in the stash.'

export type StashOutcome = {
  stashReapplied?: boolean
  reapplyConflicting?: boolean
  stashPreserved?: boolean
}

/** Takes all local changes out of the folder, new files included. Answers the stash's commit, if there were any. */
export async function setChangesAside(folder: string, message: string): Promise<string | undefined> {
  const before = await newestStash(folder)
  await git(folder, ['stash', 'push', '--include-untracked', '--message', message])
  const stash = await newestStash(folder)
  return stash === before ? undefined : stash
}

/** Empty when there is none. */
export async function newestStash(folder: string): Promise<string> {
  return (await runGit(folder, ['rev-parse', '--verify', '--quiet', 'refs/stash'])).output.toString().trim()
}

/** Puts changes back and forgets the stash; it stays whenever not all of it arrived. */
export async function putChangesBack(folder: string, stash: string): Promise<StashOutcome> {
  // What was staged is staged again, unless the index has moved on.
  const applied =
    (await gitSucceeds(folder, ['stash', 'apply', '--quiet', '--index', stash])) ||
    (await gitSucceeds(folder, ['stash', 'apply', '--quiet', stash]))
  if (applied) {
    await dropStash(folder, stash)
    return { stashReapplied: true }
  }
  return (await hasConflicts(folder))
    ? { reapplyConflicting: true, stashPreserved: true }
    : { stashPreserved: true }
}

async function dropStash(folder: string, stash: string): Promise<void> {
  const stashes = (await git(folder, ['stash', 'list', '--format=%H'])).split('\n')
  const position = stashes.indexOf(stash)
  if (position >= 0) await git(folder, ['stash', 'drop', '--quiet', `stash@{${position}}`])
}

export async function listConflicts(folder: string): Promise<string[]> {
  const names = await git(folder, ['diff', '--name-only', '--diff-filter=U', '--relative', '-z'])
  return [...new Set(names.split('\0').filter(Boolean))]
}

const hasConflicts = async (folder: string) => (await listConflicts(folder)).length > 0

import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { GitSummary } from '../../contracts/records/git/gitStatus.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { callHost } from '../../runtime/bridge.ts'
import { useAppStore } from '../app/store.ts'
import { folderStatus } from './folderStatus.ts'
import { useGitStatusStore } from './useGitStatusStore.ts'

const PUBLISH_DELAY_MS = 500

/**
 * Publishes a summary of the git status of each thread's folder to this desktop's host, for the clients
 * paired with it. Active while remote access is on. Returns a function that stops this.
 */
export function startRemoteGitSummaryPublisher(): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  let lastSent = ''
  const isEnabled = () => useSharedSettingsStore.getState().remoteAccessEnabled

  function schedule() {
    if (isEnabled()) timer ??= setTimeout(publish, PUBLISH_DELAY_MS)
  }

  function publish() {
    timer = undefined
    if (!isEnabled()) return
    const summaries = summarizeThreadFolders(useAppStore.getState().threads, useGitStatusStore.getState())
    const text = JSON.stringify(summaries)
    if (text === lastSent) return
    lastSent = text
    // On failure, the next change publishes all summaries again.
    ignoreFailure(callHost('publishRemoteGitSummaries', { summaries }))
  }

  const stops = [
    useGitStatusStore.subscribe((state, previous) => {
      const hasChanged =
        state.statuses !== previous.statuses ||
        state.worktreeStatuses !== previous.worktreeStatuses ||
        state.prData !== previous.prData
      if (hasChanged) schedule()
    }),
    useAppStore.subscribe(
      (state) => state.threads,
      (threads, previous) => {
        if (foldersOf(threads) !== foldersOf(previous)) schedule()
      },
    ),
    useSharedSettingsStore.subscribe((state, previous) => {
      if (state.remoteAccessEnabled && !previous.remoteAccessEnabled) schedule()
    }),
  ]
  schedule()
  return () => {
    clearTimeout(timer)
    for (const stop of stops) stop()
  }
}

/**
 * Returns the git summary of each thread's folder, keyed by thread id. Leaves out archived threads, those of
 * paired hosts, and those whose folder has no known status.
 */
export function summarizeThreadFolders(
  threads: readonly Thread[],
  git: Parameters<typeof folderStatus>[0],
): Record<string, GitSummary> {
  const summaries: Record<string, GitSummary> = {}
  for (const { id, projectId, worktreePath, archived, remoteServerId } of threads) {
    const status = folderStatus(git, projectId, worktreePath)
    if (!status || archived || remoteServerId) continue
    const { isRepo, branch, ahead, behind, totalInsertions, totalDeletions } = status
    summaries[id] = { isRepo, branch, ahead, behind, totalInsertions, totalDeletions }
  }
  return summaries
}

/**
 * Returns a text that changes only if the summaries must be published again, because most changes to threads
 * don't affect them.
 */
function foldersOf(threads: readonly Thread[]): string {
  return JSON.stringify(
    threads.map(({ id, projectId, worktreePath, archived }) => [id, projectId, worktreePath, archived]),
  )
}

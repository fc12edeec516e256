import { relative, sep } from 'node:path'
import { locationAtPath, locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import { threadsAtWork } from '../catalog/threadsAtWork.ts'
import { readExperiments } from '../experiments/experimentStore.ts'
import { withFolderChecks } from '../files/knownFolders.ts'
import { isInside } from '../files/projectPath.ts'
import { gitSignIn } from '../forge/gitSignIn.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { procedure } from '../http/procedure.ts'
import { FileCheckpoints } from './fileCheckpoints.ts'
import { createGitProcedures } from './gitProcedures.ts'
import { setGitSignIn } from './git.ts'
import { GitStateFeed } from './gitStateFeed.ts'
import { GitWatches } from './gitWatches.ts'
import { recoverInterruptedPulls } from './interruptedPulls.ts'
import { removeLeftMerges } from './merges.ts'
import { noteBranch } from './noteBranch.ts'
import { currentBranch } from './readHead.ts'
import { loadAllowedPrograms } from './repositoryPrograms.ts'
import { followSafetyCopies } from './followSafetyCopies.ts'
import { onCheckoutHookFailed } from './runWithFreeBranch.ts'
import { createWaitingStashes } from './waitingStashes.ts'

/**
 * How long the host still watches a client's folders after the client's last connection was closed. The
 * client may only be reloading, or offline for a moment.
 */
const KEEP_WATCHES_MS = 2 * 60_000
const DAY_MS = 24 * 60 * 60_000

/** Provides Git to clients, and notifies them of changes in the projects that they show. */
export function createGitModule(host: HostContext): HostModule {
  const { catalog, signals, store } = host
  loadAllowedPrograms(store)
  setGitSignIn((folder, refusedBy) => gitSignIn(host, folder, refusedBy))
  const stopClearingCopies = followSafetyCopies(host)
  onCheckoutHookFailed((failure) => host.events.notify({ type: 'checkout-hook-failed', ...failure }))
  const checkpoints = new FileCheckpoints(store)
  const watches = new GitWatches()
  const feed = new GitStateFeed(host)
  const waitingStashes = createWaitingStashes(host)
  const leaving = new Map<string, NodeJS.Timeout>()
  /** Background work that the host finishes before it ends, so that the results are stored. */
  const unfinished = new Set<Promise<void>>()
  const finish = (work: Promise<void>) => {
    const finished: Promise<void> = work
      .catch((error: Error) => host.log('git', error.message))
      .finally(() => unfinished.delete(finished))
    unfinished.add(finished)
    return finished
  }
  let noteWindow: () => void = () => undefined
  const firstWindow = new Promise<void>((resolve) => (noteWindow = resolve))
  void finish(recoverInterruptedPulls(host, firstWindow))
  void finish(endCutTurns())
  void finish(removeLeftMerges(host))
  // Delete checkpoints of threads that no longer exist, left because Git failed or the host was killed. A
  // message's checkpoint is created slightly before its thread is stored, so recent ones are kept.
  const dayAgo = new Date(Date.now() - DAY_MS).toISOString()
  for (const threadId of checkpoints.removedBefore(dayAgo)) void finish(checkpoints.forget(threadId))
  // Delete old checkpoints from experiments. Earlier versions kept them after removing the candidates'
  // worktrees, and a revert would now change the project's own folder. Threads that have continued there keep
  // their newer checkpoints.
  for (const { candidates, updatedAt } of Object.values(readExperiments(store).experiments)) {
    for (const { threadId, worktreeState } of candidates)
      if (worktreeState === 'removed' && catalog.thread(threadId)?.done)
        void finish(checkpoints.forget(threadId, updatedAt))
  }
  const stopListening = [
    signals.onFilesChanged((location) => feed.touch(location)),
    signals.onTurnEnded(({ threadId, location }) => {
      // A thread that was removed during its turn needs no checkpoint of the files.
      const thread = catalog.thread(threadId)
      if (!thread) return
      const folder = locationHostPath(location)
      void finish(checkpoints.endTurn(folder, threadId))
      // Update the thread's stored branch here, because there may be no window that watches its worktree.
      if (thread.worktreePath === undefined) return
      // Ignore errors: the worktree may have been deleted, or no longer be a repository.
      const branch = currentBranch(folder).catch(() => '')
      void finish(branch.then((name) => noteBranch(host, folder, name)))
    }),
    signals.onFilesEdited((files) => {
      for (const { id, folder } of threadsAtWork(host)) {
        const edits = files
          .filter(({ place }) => isInside(folder, place))
          .map((file) => ({ ...file, path: relative(folder, file.place).split(sep).join('/') }))
        void finish(checkpoints.noteEdits(folder, id, edits))
      }
    }),
    signals.onTurnMoved(({ threadId, location }) => {
      void finish(checkpoints.moveTurn(locationHostPath(location), threadId))
    }),
    signals.onThreadRemoved((threadId) => {
      store.afterCommit(() => void finish(checkpoints.forget(threadId)))
    }),
  ]

  /**
   * Records the end of turns that were cut off because the host was killed. Otherwise, files that the user
   * changes from now on would count as the agents' work.
   */
  async function endCutTurns() {
    for (const { id } of catalog.threads().filter(({ interruptedTurn }) => interruptedTurn)) {
      const thread = catalog.thread(id)
      const project = thread && catalog.project(thread.projectId)
      // Check again whether the turn was cut off: the thread may have continued while other threads were
      // processed.
      if (!project || !thread.interruptedTurn || !thread.lastTurnEndedAt) continue
      const { location } = project
      const place = thread.worktreePath ? locationAtPath(location, thread.worktreePath) : location
      await finish(checkpoints.endCutTurn(locationHostPath(place), id, thread.lastTurnEndedAt))
    }
  }

  return {
    procedures: withFolderChecks(host, [
      ...createGitProcedures(host, checkpoints, feed.reads, waitingStashes),
      procedure('gitWatchProject', ({ projectId, projectLocation }, { session }) => {
        watches.watchProject(session.id, projectId, locationHostPath(projectLocation))
        feed.watch(watches.targets())
      }),
      procedure('gitWatchWorktrees', ({ projectId, worktreePaths }, { session }) => {
        watches.watchWorktrees(session.id, projectId, worktreePaths)
        feed.watch(watches.targets())
      }),
      procedure('gitUnwatchProject', ({ projectId }, { session }) => {
        watches.unwatchProject(session.id, projectId)
        feed.watch(watches.targets())
      }),
    ]),
    snapshot: () => feed.snapshot(),
    sessionConnected(sessionId) {
      noteWindow()
      clearTimeout(leaving.get(sessionId))
      leaving.delete(sessionId)
    },
    sessionDisconnected(sessionId) {
      const forget = () => {
        leaving.delete(sessionId)
        watches.forgetSession(sessionId)
        feed.watch(watches.targets())
      }
      leaving.set(sessionId, setTimeout(forget, KEEP_WATCHES_MS).unref())
    },
    async close() {
      for (const stop of stopListening) stop()
      stopClearingCopies()
      waitingStashes.close()
      for (const timer of leaving.values()) clearTimeout(timer)
      await Promise.all([feed.close(), ...unfinished])
    },
  }
}

import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import { onKnownFolders } from '../files/knownFolders.ts'
import type { HostContext } from '../hostContext.ts'
import type { HostModule } from '../hostModule.ts'
import { procedure } from '../http/procedure.ts'
import { FileCheckpoints } from './fileCheckpoints.ts'
import { createGitProcedures } from './gitProcedures.ts'
import { GitStateFeed } from './gitStateFeed.ts'
import { GitWatches } from './gitWatches.ts'
import { recoverInterruptedPulls } from './interruptedPulls.ts'
import { loadAllowedPrograms } from './repositoryPrograms.ts'
import { createWaitingStashes } from './waitingStashes.ts'

/** How long a session's watches outlive its last socket: long enough for a reload or a lost connection. */
const KEEP_WATCHES_MS = 2 * 60_000

/** Git for every client, and news of what changes in the projects they look at. */
export function createGitModule(host: HostContext): HostModule {
  const { signals, store } = host
  loadAllowedPrograms(store)
  const checkpoints = new FileCheckpoints(store)
  const watches = new GitWatches()
  const feed = new GitStateFeed(host)
  const waitingStashes = createWaitingStashes(host)
  const leaving = new Map<string, NodeJS.Timeout>()
  const recovered = recoverInterruptedPulls(host).catch((error: Error) => host.log('git', error.message))
  const stopListening = [
    signals.onFilesChanged((location) => feed.touch(location)),
    signals.onTurnEnded(({ threadId, location }) => {
      checkpoints
        .endTurn(locationHostPath(location), threadId)
        .catch((error: Error) => host.log('git', error.message))
    }),
    signals.onTurnMoved(({ threadId, location }) => {
      checkpoints
        .moveTurn(locationHostPath(location), threadId)
        .catch((error: Error) => host.log('git', error.message))
    }),
    signals.onThreadRemoved((threadId) => {
      checkpoints.forget(threadId).catch((error: Error) => host.log('git', error.message))
    }),
  ]

  return {
    procedures: onKnownFolders(host, [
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
      waitingStashes.close()
      for (const timer of leaving.values()) clearTimeout(timer)
      await Promise.all([feed.close(), recovered])
    },
  }
}

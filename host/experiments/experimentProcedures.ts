import { locationHostPath, type ProjectLocation } from '../../renderer/contracts/records/projects/location.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type { AgentRegistry } from '../agents/agentRegistry.ts'
import { inCheckoutQueue } from '../git/checkoutQueue.ts'
import { FileCheckpoints } from '../git/fileCheckpoints.ts'
import { currentBranch } from '../git/readHead.ts'
import { requireUnshared } from '../git/requireUnshared.ts'
import { snapshotFolder } from '../git/snapshotFolder.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { procedure, type Procedure } from '../http/procedure.ts'
import {
  type Candidate,
  createCandidateWorktree,
  findCandidateWorktree,
  removeCandidateWorktree,
} from './candidateWorktrees.ts'
import { captureCandidates, countChanges } from './captureCandidates.ts'
import { isCandidate } from './experimentStore.ts'
import { judgeCandidates } from './judgeCandidates.ts'
import { readOwnWork } from './ownWork.ts'

/**
 * Procedures for experiments. They manage the candidates' worktrees, and let an agent judge the results.
 * Remote clients can't call them, because only desktop windows show experiments.
 */
export function createExperimentProcedures(host: HostContext, agents: AgentRegistry): Procedure[] {
  const judgements = new Map<string, AbortController>()
  const checkpoints = new FileCheckpoints(host.store)
  host.signals.onTurnEnded(({ threadId, outcome }) => noteCandidateEnd(host, threadId, outcome.kind))

  /**
   * Runs one change after another, because all of them write to the repository's settings. If one fails, the
   * others go on.
   */
  async function changeEach<Result>(
    location: ProjectLocation,
    candidates: readonly Candidate[],
    change: (folder: string, candidate: Candidate) => Promise<Result>,
  ) {
    const folder = locationHostPath(location)
    const answers = []
    for (const candidate of candidates) {
      const outcome = await inCheckoutQueue(folder, () => change(folder, candidate)).catch(
        ({ message }: Error) => ({ error: message }),
      )
      answers.push({ threadId: candidate.threadId, branch: candidate.branch, ...outcome })
    }
    host.signals.filesChanged(location)
    return { candidates: answers }
  }

  return [
    procedure('createExperimentWorktrees', ({ projectLocation, candidates, ...origin }) =>
      changeEach(projectLocation, candidates, async (folder, candidate) => ({
        path: await createCandidateWorktree(folder, candidate, origin),
      })),
    ),
    procedure('removeExperimentWorktrees', ({ projectLocation, candidates }) =>
      changeEach(projectLocation, candidates, async (folder, candidate): Promise<{ error?: string }> => {
        const worktree = await findCandidateWorktree(folder, candidate)
        // Keep the worktree if other threads use it, such as forks of the candidate's thread. Only side chats
        // of that thread don't count.
        const isOwn = ({ id, parentThreadId }: Thread) => [id, parentThreadId].includes(candidate.threadId)
        if (worktree) await requireUnshared(host, { folder, path: worktree.path, goesAlong: isOwn })
        const left = await removeCandidateWorktree(folder, candidate)
        if (left) host.events.notify({ type: 'worktree-files-left', folder: left })
        // The thread has no worktree now and continues in the project's own folder. Delete its checkpoints,
        // because reverting to one would undo the changes of the experiment's winner there.
        await checkpoints.forget(candidate.threadId)
        return {}
      }),
    ),
    procedure('captureExperimentSnapshot', async ({ projectLocation, baseCommit, candidates }) => {
      const { hash, captured } = await captureCandidates(
        locationHostPath(projectLocation),
        baseCommit,
        candidates,
      )
      return { hash, candidates: captured.map(({ threadId, headCommit }) => ({ threadId, headCommit })) }
    }),
    procedure('getExperimentCandidateStats', async ({ projectLocation, baseRef }) => {
      const folder = locationHostPath(projectLocation)
      const { base } = await readOwnWork(folder, await currentBranch(folder), baseRef)
      return countChanges(folder, base, (await snapshotFolder(folder)).tree)
    }),
    procedure('judgeExperimentSnapshot', async (request, call) => {
      const { experimentId, agentKind, model } = request
      // Stop an earlier agent that is still judging: the window that waited for it may have been reloaded.
      judgements.get(experimentId)?.abort()
      const judgement = new AbortController()
      judgements.set(experimentId, judgement)
      const signal = AbortSignal.any([judgement.signal, call.signal])
      try {
        return await judgeCandidates(host, agents.require(agentKind, { model }), request, signal)
      } catch (error) {
        // Clients look for the word "aborted" in this text, not for the code. They then show no error,
        // because the judging agent was stopped on purpose.
        if (signal.aborted) throw new HostError(409, 'judge_cancelled', 'The judgement was aborted.')
        if (!/\babort/i.test(String(error))) throw error
        throw new HostError(504, 'judge_stopped', "The judge didn't answer. Judge again.", { cause: error })
      } finally {
        if (judgements.get(experimentId) === judgement) judgements.delete(experimentId)
      }
    }),
    procedure('cancelJudgeExperiment', ({ experimentId }) => judgements.get(experimentId)?.abort()),
  ]
}

/**
 * Notes on a candidate's thread whether its agent was stopped before it had finished, because the thread is
 * idle in both cases.
 */
function noteCandidateEnd({ store, catalog, events }: HostContext, threadId: string, end: string): void {
  const thread = catalog.thread(threadId)
  const wasCutShort = end !== 'completed'
  if (!thread || (thread.wasCutShort ?? false) === wasCutShort || !isCandidate(store, thread)) return
  const { wasCutShort: _former, ...row } = thread
  const next = { ...row, ...(wasCutShort && { wasCutShort }) }
  catalog.saveThread(next)
  store.afterCommit(() => events.publish({ type: 'remote-threads-changed', rows: [next] }))
}

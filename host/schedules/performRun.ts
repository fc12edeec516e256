import type { ScheduleRun, ScheduleRunResult } from '../../renderer/contracts/records/automation/schedule.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type { StoredRun, StoredSchedule } from './scheduleStore.ts'

/** How a run ended. */
export type RunEnd = Pick<ScheduleRun, 'status' | 'error'> &
  Partial<Pick<ScheduleRunResult, 'stopReason' | 'summary' | 'changedFiles' | 'completionEvaluation'>> & {
    /** Its model's service gave no answer any more, however often the agent asked, or only to who signs in anew. */
    isServiceLost?: boolean
  }

export type RunRequest = {
  schedule: StoredSchedule
  threadId: string
  /** The same when the next host begins the run anew. */
  runId?: string
  /** An earlier run whose message nobody has worked on. This one's takes its place. */
  replaces?: string | undefined
  /** Where its own thread works, if not in the project's folder. */
  place?: Pick<Thread, 'worktreePath' | 'worktreeBranch'>
  signal: AbortSignal
  /** Called before the agent gets the prompt. */
  onPrompted(): void
  /**
   * A run ends when its agent asks the user something. Called with the end of the work that goes on with the answer, unless
   * the host is killed before.
   */
  onAnswered?(end: RunEnd): void
}

export const waitsForUser = ({ stopReason }: RunEnd): boolean => stopReason?.endsWith('-required') === true

export type Judgement = { met: boolean; reason: string; confidence: number }

/** What runs need of agents. */
export type RunAgents = {
  /** Once aborted, it answers when the agent has stopped. */
  work(request: RunRequest): Promise<RunEnd>
  judge(request: RunRequest, condition: string): Promise<Judgement>
  /** Whether the agent failed with this for the limits of its account's plan. */
  isPlanUsedUp(kind: string, error: string): boolean
  /** Puts the thread away that was made for a run. */
  putAway(run: StoredRun, archivedAt: string): void
  /** Whether somebody has seen how the last turn of a thread ended. */
  isSeen(threadId: string | undefined): boolean
}

/** One attempt: the agent's turn, then the check whether the schedule has reached its goal. Never fails. */
export async function performRun(agents: RunAgents, request: RunRequest): Promise<RunEnd> {
  const end = await agents
    .work(request)
    .catch((error: unknown): RunEnd => ({ status: 'failed', error: textOf(error) }))
  const { mode, completionPolicy } = request.schedule.automation
  if (end.status !== 'succeeded' || mode.kind !== 'heartbeat' || completionPolicy.kind === 'none') return end
  const { stopWhen: condition, confidenceThreshold } = completionPolicy
  const judge = () => agents.judge(request, condition)
  try {
    // One slow or garbled answer must not pause a schedule whose work is done.
    const { met, reason, confidence } = await judge().catch((error: unknown) => {
      if (request.signal.aborted) throw error
      return judge()
    })
    return {
      ...end,
      completionEvaluation: { condition, reason, confidence },
      ...(met && confidence >= confidenceThreshold && { stopReason: 'completion-condition' }),
    }
  } catch (error) {
    return { ...end, stopReason: 'completion-evaluation-error', error: textOf(error) }
  }
}

const textOf = (error: unknown) => (error instanceof Error ? error.message : String(error))

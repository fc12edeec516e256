import type { ScheduleRun, ScheduleRunResult } from '../../renderer/contracts/records/automation/schedule.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import type { StoredRun, StoredSchedule } from './scheduleStore.ts'

/** How a run ended. */
export type RunEnd = Pick<ScheduleRun, 'status' | 'error'> &
  Partial<Pick<ScheduleRunResult, 'stopReason' | 'summary' | 'changedFiles' | 'completionEvaluation'>> & {
    /** The model's service no longer answered, despite all retries, or it requires a new sign-in. */
    isServiceLost?: boolean
  }

export type RunRequest = {
  schedule: StoredSchedule
  threadId: string
  /** Stays the same if the host begins the run again after a restart. */
  runId?: string
  /** An earlier run whose message no agent has worked on. The new message replaces it. */
  replaces?: string | undefined
  /** Where the run's own thread works, if not in the project's folder. */
  place?: Pick<Thread, 'worktreePath' | 'worktreeBranch'>
  signal: AbortSignal
  /** Called before the agent gets the prompt. */
  onPrompted(): void
  /**
   * Called if the run ended because the agent asked the user a question: once the user has answered, and the
   * agent has finished the work. Not called if the host is killed before that.
   */
  onAnswered?(end: RunEnd): void
}

export const waitsForUser = ({ stopReason }: RunEnd): boolean => stopReason?.endsWith('-required') === true

export type Judgement = { met: boolean; reason: string; confidence: number }

/** The functions with which scheduled runs use agents. */
export type RunAgents = {
  /** Lets the agent work on a scheduled task. After an abort, resolves when the agent has stopped. */
  work(request: RunRequest): Promise<RunEnd>
  judge(request: RunRequest, condition: string): Promise<Judgement>
  /** Whether the error means that the account's plan is used up. */
  isPlanUsedUp(kind: string, error: string): boolean
  /** Marks the thread of a run as done. */
  putAway(run: StoredRun, archivedAt: string): void
  /** Whether the user has seen the end of the thread's last turn. */
  isSeen(threadId: string | undefined): boolean
}

/** Makes one attempt: the agent's turn, then the check whether the schedule reached its goal. Never fails. */
export async function performRun(agents: RunAgents, request: RunRequest): Promise<RunEnd> {
  const end = await agents
    .work(request)
    .catch((error: unknown): RunEnd => ({ status: 'failed', error: textOf(error) }))
  const { mode, completionPolicy } = request.schedule.automation
  if (end.status !== 'succeeded' || mode.kind !== 'heartbeat' || completionPolicy.kind === 'none') return end
  const { stopWhen: condition, confidenceThreshold } = completionPolicy
  const judge = () => agents.judge(request, condition)
  try {
    // If the agent doesn't say whether the schedule has reached its goal, ask once more. A single slow or
    // invalid answer must not pause a schedule whose work is done.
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

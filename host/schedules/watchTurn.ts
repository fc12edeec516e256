import { isTurnActiveStatus, type ThreadStatus } from '../../renderer/contracts/records/threads/thread.ts'
import type { HostContext } from '../hostContext.ts'
import type { Outcome } from '../threads/turnOutcome.ts'
import { type RunEnd, waitsForUser } from './performRun.ts'

type Listeners = {
  /** Called right before the agent gets the prompt. */
  onPrompted(): void
  /** Called when the agent has finished, before it gets the next waiting message. */
  onOver(outcome: Outcome): void
}

/**
 * Follows the agent's turn in a scheduled run. `ended` resolves when the agent has finished or asks the user
 * a question. `over` resolves only when the agent has finished, which may be after the user's answer.
 */
export function watchTurn(
  host: Pick<HostContext, 'events' | 'signals'>,
  threadId: string,
  signal: AbortSignal,
  { onPrompted, onOver }: Listeners,
) {
  const stops: (() => void)[] = []
  let finish: (end: RunEnd) => void
  const over = new Promise<RunEnd>((resolve) => (finish = resolve))
  const ended = new Promise<RunEnd>((resolveEnded) => {
    const resolve = (end: RunEnd) => {
      resolveEnded(end)
      if (!waitsForUser(end)) finish(end)
    }
    let isPrompted = false
    let hasBegun = false
    const onEvent = host.events.subscribe(({ event }) => {
      if (event.type === 'thread-runtime-events-multi') {
        const told = event.batches.flatMap((batch) => (batch.threadId === threadId ? batch.events : []))
        if (isPrompted || !told.some(({ type }) => type === 'turn.started')) return
        isPrompted = true
        onPrompted()
      } else if (event.type === 'thread-state' && event.threadId === threadId) {
        // Before the turn begins, the thread still has the status of its previous turn.
        hasBegun ||= isTurnActiveStatus(event.status)
        const question = questionOf(event.status)
        if (question) resolve(question)
        else if (hasBegun && event.status === 'inactive') resolve(EXITED)
        // `onTurnEnded` reports all errors after the agent got the prompt, so only report earlier ones here.
        else if (hasBegun && !isPrompted && event.status === 'error') resolve(failed(event.errorMessage))
      }
    })
    const onTurnEnded = host.signals.onTurnEnded((turn) => {
      if (turn.threadId !== threadId || !isPrompted || turn.goesOn) return
      onOver(turn.outcome)
      resolve(endOf(turn.outcome))
    })
    const onRemoved = host.signals.onThreadRemoved((id) => {
      if (id === threadId) resolve(EXITED)
    })
    signal.addEventListener('abort', () => resolve({ status: 'cancelled' }))
    stops.push(onEvent, onTurnEnded, onRemoved)
  })
  return { ended, over, stopWatching: () => stops.forEach((stop) => stop()) }
}

const EXITED: RunEnd = { status: 'interrupted', stopReason: 'thread-exited' }

const failed = (error = 'The agent failed without saying why.'): RunEnd => ({ status: 'failed', error })

/**
 * If the agent is waiting for the user, returns the result with which the scheduled run ends. The question
 * stays open in the thread, where the user can still answer it.
 */
function questionOf(status: ThreadStatus): RunEnd | undefined {
  if (status === 'needs_approval') return { status: 'interrupted', stopReason: 'approval-required' }
  if (status === 'needs_reply') return { status: 'interrupted', stopReason: 'reply-required' }
  return undefined
}

function endOf(outcome: Outcome): RunEnd {
  switch (outcome.kind) {
    case 'completed':
      return { status: 'succeeded' }
    case 'unfinished':
      return failed(outcome.message)
    case 'failed':
      return { ...failed(outcome.message), ...(outcome.isSignedOut && { isServiceLost: true }) }
    case 'cancelled':
    case 'interrupted':
      return { status: 'interrupted', stopReason: 'interrupted' }
  }
}

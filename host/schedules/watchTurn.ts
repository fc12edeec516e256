import { isTurnActiveStatus, type ThreadStatus } from '../../renderer/contracts/records/threads/thread.ts'
import type { HostContext } from '../hostContext.ts'
import { type RunEnd, waitsForUser } from './performRun.ts'

/**
 * `ended` also tells of a question to the user, `over` only of the end of all work. Its listener runs while an event is being
 * handed out, and so must publish none.
 */
export function watchTurn(
  host: Pick<HostContext, 'events' | 'signals'>,
  threadId: string,
  signal: AbortSignal,
  onPrompted: () => void,
) {
  const stops: (() => void)[] = []
  let finish: (end: RunEnd) => void
  const over = new Promise<RunEnd>((resolve) => (finish = resolve))
  const ended = new Promise<RunEnd>((resolveEnded) => {
    const resolve = (end: RunEnd) => {
      resolveEnded(end)
      if (!waitsForUser(end)) finish(end)
    }
    let turnState: string | undefined
    let isPrompted = false
    let hasBegun = false
    const onEvent = host.events.subscribe(({ event }) => {
      if (event.type === 'thread-runtime-events-multi') {
        for (const told of event.batches.flatMap((batch) =>
          batch.threadId === threadId ? batch.events : [],
        )) {
          if (told.type === 'turn.completed') turnState = told.state
          if (told.type !== 'turn.started' || isPrompted) continue
          isPrompted = true
          onPrompted()
        }
      } else if (event.type === 'thread-state' && event.threadId === threadId) {
        // Until then, the thread still tells how its turn before ended.
        hasBegun ||= isTurnActiveStatus(event.status)
        const end = hasBegun && endOf(event.status, turnState, event.errorMessage)
        if (end) resolve(end)
      }
    })
    const onRemoved = host.signals.onThreadRemoved((id) => {
      if (id === threadId) resolve({ status: 'interrupted', stopReason: 'thread-exited' })
    })
    signal.addEventListener('abort', () => resolve({ status: 'cancelled' }))
    stops.push(onEvent, onRemoved)
  })
  return { ended, over, stopWatching: () => stops.forEach((stop) => stop()) }
}

function endOf(
  status: ThreadStatus,
  turnState: string | undefined,
  error: string | undefined,
): RunEnd | undefined {
  // The question stays open in the thread, where the user can still answer it.
  if (status === 'needs_approval') return { status: 'interrupted', stopReason: 'approval-required' }
  if (status === 'needs_reply') return { status: 'interrupted', stopReason: 'reply-required' }
  // After a turn that ended in the ordinary way, the thread tells of a refusal or a limit, and its history of the reason.
  if (status === 'error' && turnState !== 'completed')
    return { status: 'failed', error: error ?? 'The agent failed without saying why.' }
  if (isTurnActiveStatus(status)) return undefined
  if (turnState === 'completed') return { status: 'succeeded' }
  return { status: 'interrupted', stopReason: status === 'inactive' ? 'thread-exited' : 'interrupted' }
}

export type PollResult =
  | { status: 'connected' }
  | { status: 'timeout' }
  | { status: 'cancelled' }
  | { status: 'terminal-error'; error: unknown }

export interface PollOptions {
  /** Somebody still wants to know. */
  isCurrent: () => boolean
  /** True ends the wait. Failures count as not yet. */
  attempt: () => Promise<boolean>
  /** No later attempt can go better. */
  isTerminalError: (error: unknown) => boolean
  deadlineMs: number
  intervalMs: number
}

export async function pollUntil(options: PollOptions): Promise<PollResult> {
  const { isCurrent, isTerminalError, deadlineMs, intervalMs } = options
  const end = Date.now() + deadlineMs
  while (isCurrent() && Date.now() < end) {
    const outOfTime = createTimer(end - Date.now())
    const attempt = options.attempt().catch((error: unknown) => {
      if (isTerminalError(error)) return { error }
      return false
    })
    const result = await Promise.race([attempt, outOfTime.done.then(() => 'timeout' as const)])
    outOfTime.cancel()
    if (result === 'timeout') break
    if (result === true) return { status: 'connected' }
    if (result) return { status: 'terminal-error', error: result.error }
    await createTimer(Math.min(intervalMs, end - Date.now())).done
  }
  return { status: isCurrent() ? 'timeout' : 'cancelled' }
}

function createTimer(ms: number): { done: Promise<void>; cancel: () => void } {
  let timer: ReturnType<typeof setTimeout> | undefined
  const done = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, Math.max(0, ms))
  })
  return { done, cancel: () => clearTimeout(timer) }
}

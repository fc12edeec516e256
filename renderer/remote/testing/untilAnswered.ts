import { NO_LIVE_SESSION_CODE } from '../../contracts/wire/names.ts'

/** Every call that nobody has answered yet, or that the host has refused. */
const running = new Set<Promise<unknown>>()

/**
 * Repeats a call until the host has answered it, as somebody does who wants it done. The call must carry one and the same
 * command id each time.
 */
export function untilAnswered(call: () => Promise<unknown>): Promise<void> {
  const run = repeat(call)
  running.add(run)
  // Few wait for their own call. `allAnswered` tells of one that was refused.
  run.then(
    () => running.delete(run),
    () => undefined,
  )
  return run
}

/** Where a new token could not be fetched either, the old one's refusal is what the caller gets. */
const TOKEN_REFUSED = 401
const TOO_MUCH_AT_ONCE = 429
/** The window has given up the request, as it does when it takes another connection. */
const CANCELLED = 499
const PASSING = [TOKEN_REFUSED, TOO_MUCH_AT_ONCE, CANCELLED]

export async function allAnswered(): Promise<void> {
  while (running.size > 0) await Promise.all(running)
}

async function repeat(call: () => Promise<unknown>): Promise<void> {
  for (;;) {
    try {
      await call()
      return
    } catch (error) {
      const { status, code } = requestFailure(error)
      const mayWorkLater = PASSING.includes(status) || code === NO_LIVE_SESSION_CODE
      if (status >= 400 && status < 500 && !mayWorkLater) throw error
      await new Promise((resolve) => setTimeout(resolve, 150))
    }
  }
}

/** Calls through a host's client hide the request's own failure behind a text for the user. */
function requestFailure(error: unknown): { status: number; code: string } {
  const { status = 0, code = '', cause } = error as { status?: number; code?: string; cause?: unknown }
  return status === 0 && cause ? requestFailure(cause) : { status, code }
}

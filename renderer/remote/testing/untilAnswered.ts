import { NO_LIVE_SESSION_CODE } from '../../contracts/wire/names.ts'

/**
 * The calls that the host hasn't carried out yet. Refused ones stay here, so that `allAnswered` reports them.
 */
const running = new Set<Promise<unknown>>()

/**
 * Repeats a call until the host answers it, like a persistent user. The call has to use the same command id
 * each time.
 */
export function untilAnswered(call: () => Promise<unknown>): Promise<void> {
  const run = repeat(call)
  running.add(run)
  // Handle a rejection here, because most callers don't wait for the result. `allAnswered` reports refused
  // calls.
  run.then(
    () => running.delete(run),
    () => undefined,
  )
  return run
}

/** The host refused the access token, and fetching a new one has failed, too. */
const TOKEN_REFUSED = 401
const TOO_MUCH_AT_ONCE = 429
/** The window aborted the request, for example because it switched to a new connection. */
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

/**
 * Returns the status and code of the original error. Calls through a host's client wrap it in another one,
 * which contains a message for the user.
 */
function requestFailure(error: unknown): { status: number; code: string } {
  const { status = 0, code = '', cause } = error as { status?: number; code?: string; cause?: unknown }
  return status === 0 && cause ? requestFailure(cause) : { status, code }
}

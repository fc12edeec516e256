import { NO_LIVE_SESSION_CODE } from '../../contracts/wire/names.ts'

/** Every call that nobody has answered yet. */
const running = new Set<Promise<unknown>>()

/**
 * Repeats a call until the host has answered it, as somebody does who wants it done. The call must carry one and the same
 * command id each time.
 */
export function untilAnswered(call: () => Promise<unknown>): Promise<void> {
  const run = repeat(call).finally(() => running.delete(run))
  running.add(run)
  return run
}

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
      // Where a new token could not be fetched either, the old one's refusal is what the caller gets.
      const mayWorkLater = status === 401 || code === NO_LIVE_SESSION_CODE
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

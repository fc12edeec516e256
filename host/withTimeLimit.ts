/**
 * Returns a signal that aborts together with this one, or after the time limit. Use it instead of
 * `AbortSignal.any` with `AbortSignal.timeout`: Node 20 forgets such a limit when it collects garbage, so the
 * work could go on forever.
 */
export function withTimeLimit(signal: AbortSignal, limitMs: number): AbortSignal {
  const limit = new AbortController()
  const late = new DOMException('The operation took too long.', 'TimeoutError')
  // The timer also keeps the controller in memory.
  setTimeout(() => limit.abort(late), limitMs).unref()
  return AbortSignal.any([signal, limit.signal])
}

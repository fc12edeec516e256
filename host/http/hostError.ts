/**
 * A refusal that the client is told. Users read its message: in their own language where the code has it as one whole
 * sentence, by which clients find its translation.
 */
export class HostError extends Error {
  override name = 'HostError'
  /** Never 503: clients take that for too much load, and pause all that they ask of this host. */
  readonly status: number
  /** snake_case; clients test it, so it never changes. */
  readonly code: string

  constructor(status: number, code: string, message: string, options?: ErrorOptions) {
    super(message, options)
    this.status = status
    this.code = code
  }
}

export function notFound(message: string): HostError {
  return new HostError(404, 'not_found', message)
}

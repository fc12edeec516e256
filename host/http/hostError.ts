/** A refusal that the client is told. Its message is shown to the user as it stands. */
export class HostError extends Error {
  override name = 'HostError'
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

/**
 * An expected failure, sent to the client with its code and message. Users read the message. Clients look up
 * its translation by the whole sentence, so write it as one literal.
 */
export class HostError extends Error {
  override name = 'HostError'
  /**
   * Never 503: clients treat that as overload, pause their background requests to this host, and send fewer
   * others at once.
   */
  readonly status: number
  /** In snake_case. Clients compare it, so it must never change. */
  readonly code: string
  /** Data for the client, which is sent along with the message. */
  readonly details: object | undefined

  constructor(
    status: number,
    code: string,
    message: string,
    { details, ...options }: ErrorOptions & { details?: object } = {},
  ) {
    super(message, options)
    this.status = status
    this.code = code
    this.details = details
  }
}

export function notFound(message: string): HostError {
  return new HostError(404, 'not_found', message)
}

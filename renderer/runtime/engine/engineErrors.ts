/** The engine or the queue of this job was disposed. */
export class ClientEngineDisposedError extends Error {
  override name = 'ClientEngineDisposedError'
  constructor() {
    super('The client engine has ended.')
  }
}

/** No worker is available. Callers that need the result can do the work themselves. */
export class ClientEngineUnavailableError extends Error {
  override name = 'ClientEngineUnavailableError'
  constructor(message = 'The client engine has no worker.') {
    super(message)
  }
}

/** The work exceeds the limits of its queue or of the engine. */
export class ClientEngineOverflowError extends Error {
  override name = 'ClientEngineOverflowError'
}

export class ClientEngineTimeoutError extends Error {
  override name = 'ClientEngineTimeoutError'
  constructor(message = 'The client engine did not answer in time.') {
    super(message)
  }
}

/** The job was dropped, because its queue was emptied for a new start, such as when a new socket opened. */
export class ClientEngineSupersededError extends Error {
  override name = 'ClientEngineSupersededError'
  constructor() {
    super('The client engine lane was renewed.')
  }
}

export class ClientEngineProtocolError extends Error {
  override name = 'ClientEngineProtocolError'
  constructor() {
    super('The client engine worker is of another version.')
  }
}

/** The value isn't plain JSON data, or it is too large. */
export class UnsupportedJsonValueError extends Error {
  override name = 'UnsupportedJsonValueError'
  readonly reason: string
  constructor(reason: string) {
    super(`The value can't be written as JSON: ${reason}`)
    this.reason = reason
  }
}

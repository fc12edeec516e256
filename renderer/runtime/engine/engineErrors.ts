/** The engine, or the lane that was asked, has ended. */
export class ClientEngineDisposedError extends Error {
  override name = 'ClientEngineDisposedError'
  constructor() {
    super('The client engine has ended.')
  }
}

/** There is no worker now. Callers that can't do without the result may do the work themselves. */
export class ClientEngineUnavailableError extends Error {
  override name = 'ClientEngineUnavailableError'
  constructor(message = 'The client engine has no worker.') {
    super(message)
  }
}

/** More work than a lane or the engine may hold. */
export class ClientEngineOverflowError extends Error {
  override name = 'ClientEngineOverflowError'
}

export class ClientEngineTimeoutError extends Error {
  override name = 'ClientEngineTimeoutError'
  constructor(message = 'The client engine did not answer in time.') {
    super(message)
  }
}

/** The lane was renewed, so whoever asked is no longer there. */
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

/** The value is no plain JSON data, or too large. */
export class UnsupportedJsonValueError extends Error {
  override name = 'UnsupportedJsonValueError'
  readonly reason: string
  constructor(reason: string) {
    super(`The value can't be written as JSON: ${reason}`)
    this.reason = reason
  }
}

import type { Readable, Writable } from 'node:stream'

/**
 * The browser's debugging protocol. `session` selects a page or worker. Without it, a command goes to the
 * browser itself.
 */
export type PipeClient = {
  send<Result = unknown>(method: string, params?: object, session?: string): Promise<Result>
  on<Params>(event: string, listener: (params: Params) => void, session?: string): void
}

/**
 * A connection through which another client, such as developer tools, debugs a page and its child sessions.
 * That client numbers its messages itself.
 */
export type Relay = {
  deliver(message: string): void
  onEnd(): void
}
export type RelayingClient = PipeClient & { relay(session: string, relay: Relay): (message: string) => void }

type Message = {
  id?: number
  method?: string
  sessionId?: string
  params?: { sessionId?: string }
  result?: unknown
  error?: { message: string }
}
type Call = {
  session: string
  settle(answer: Pick<Message, 'result' | 'error'>): void
  fail(error: Error): void
}

/** Messages are JSON, each ended by a NUL character. */
export function createPipeClient(toEngine: Writable, fromEngine: Readable): RelayingClient {
  const calls = new Map<number, Call>()
  const sessions = new Map<string, [event: string, listener: (params: never) => void][]>()
  const relays = new Map<string, { tell(message: Message): void; end(): void }>()
  let lastId = 0
  let isClosed = false
  let unfinished = ''

  function take(message: Message) {
    const { id, method, sessionId = '', params } = message
    if (id !== undefined) {
      const call = calls.get(id)
      calls.delete(id)
      return call?.settle(message)
    }
    relays.get(sessionId)?.tell(message)
    if (method === 'Target.detachedFromTarget' && params?.sessionId) endSession(params.sessionId)
    for (const [event, listener] of sessions.get(sessionId) ?? []) {
      if (event === method) listener(params as never)
    }
  }

  /**
   * Call when a page or worker was closed. The browser never answers its pending commands, so they fail here.
   */
  function endSession(session: string) {
    sessions.delete(session)
    relays.get(session)?.end()
    relays.delete(session)
    for (const [id, call] of calls) {
      if (call.session !== session) continue
      calls.delete(id)
      call.fail(closedError())
    }
  }

  function post(method: string, params: object | undefined, call: Call) {
    if (isClosed) return call.fail(closedError())
    lastId += 1
    calls.set(lastId, call)
    toEngine.write(
      `${JSON.stringify({ id: lastId, method, params, sessionId: call.session || undefined })}\0`,
    )
  }

  fromEngine.setEncoding('utf8').on('data', (text: string) => {
    const parts = text.split('\0')
    parts[0] = unfinished + parts[0]
    unfinished = parts.pop()!
    for (const part of parts) take(JSON.parse(part) as Message)
  })
  fromEngine.once('close', () => {
    isClosed = true
    for (const call of calls.values()) call.fail(closedError())
    calls.clear()
    for (const relay of relays.values()) relay.end()
    relays.clear()
  })
  // Ignore errors: a broken pipe is also closed, which is handled above.
  for (const pipe of [toEngine, fromEngine]) pipe.on('error', () => undefined)

  return {
    send: <Result>(method: string, params: object = {}, session = '') =>
      new Promise<Result>((resolve, reject) =>
        post(method, params, {
          session,
          settle: ({ result, error }) =>
            error ? reject(new Error(`${method}: ${error.message}`)) : resolve(result as Result),
          fail: reject,
        }),
      ),
    on(event, listener, session = '') {
      sessions.set(session, [...(sessions.get(session) ?? []), [event, listener]])
    },
    relay(root, { deliver, onEnd }) {
      /**
       * Returns the session id for messages to developer tools. They expect none for the page to which they
       * are connected.
       */
      const named = (session: string) => (session === root ? {} : { sessionId: session })
      function tell({ sessionId = '', method, params }: Message) {
        if (method === 'Target.attachedToTarget' && params?.sessionId)
          relays.set(params.sessionId, { tell, end: () => undefined })
        deliver(JSON.stringify({ method, params, ...named(sessionId) }))
      }
      relays.set(root, { tell, end: onEnd })
      return (text) => {
        const { id, method = '', params, sessionId: session = root } = JSON.parse(text) as Message
        const answer = (outcome: Pick<Message, 'result' | 'error'>) =>
          deliver(JSON.stringify({ id, ...outcome, ...named(session) }))
        post(method, params, {
          session,
          settle: ({ result, error }) => answer(error ? { error } : { result }),
          fail: ({ message }) => answer({ error: { message } }),
        })
      }
    },
  }
}

const closedError = () => new Error('The window has closed.')

import type { Readable, Writable } from 'node:stream'

/** The browser's debugging protocol. A `session` names one window; without it the browser itself is meant. */
export type PipeClient = {
  send<Result = unknown>(method: string, params?: object, session?: string): Promise<Result>
  on<Params>(event: string, listener: (params: Params) => void, session?: string): void
}

type Message = {
  id?: number
  method?: string
  sessionId?: string
  params?: { sessionId?: string }
  result?: unknown
  error?: { message: string }
}
type Call = { method: string; session: string; resolve(result: never): void; reject(error: Error): void }

/** Messages are JSON, each ended by a NUL character. */
export function createPipeClient(toEngine: Writable, fromEngine: Readable): PipeClient {
  const calls = new Map<number, Call>()
  const sessions = new Map<string, [event: string, listener: (params: never) => void][]>()
  let lastId = 0
  let isClosed = false
  let unfinished = ''

  function take({ id, method, sessionId = '', params, result, error }: Message) {
    if (id !== undefined) {
      const call = calls.get(id)
      calls.delete(id)
      return error
        ? call?.reject(new Error(`${call.method}: ${error.message}`))
        : call?.resolve(result as never)
    }
    if (method === 'Target.detachedFromTarget' && params?.sessionId) endSession(params.sessionId)
    for (const [event, listener] of sessions.get(sessionId) ?? []) {
      if (event === method) listener(params as never)
    }
  }

  /** A window that closes leaves its calls unanswered. */
  function endSession(session: string) {
    sessions.delete(session)
    for (const [id, call] of calls) {
      if (call.session !== session) continue
      calls.delete(id)
      call.reject(closedError())
    }
  }

  fromEngine.setEncoding('utf8').on('data', (text: string) => {
    const parts = text.split('\0')
    parts[0] = unfinished + parts[0]
    unfinished = parts.pop()!
    for (const part of parts) take(JSON.parse(part) as Message)
  })
  fromEngine.once('close', () => {
    isClosed = true
    for (const call of calls.values()) call.reject(closedError())
    calls.clear()
  })
  // A broken pipe closes as well.
  for (const pipe of [toEngine, fromEngine]) pipe.on('error', () => undefined)

  return {
    send: (method, params = {}, session) =>
      new Promise((resolve, reject) => {
        if (isClosed) return reject(closedError())
        lastId += 1
        calls.set(lastId, { method, session: session ?? '', resolve, reject })
        toEngine.write(`${JSON.stringify({ id: lastId, method, params, sessionId: session })}\0`)
      }),
    on(event, listener, session = '') {
      sessions.set(session, [...(sessions.get(session) ?? []), [event, listener]])
    },
  }
}

const closedError = () => new Error('The window has closed.')

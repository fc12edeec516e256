import * as z from 'zod'
import { nonEmpty } from '../../contracts/kit.ts'
import { HEADERS } from '../../contracts/wire/names.ts'
import { t } from '../../frame/text/t.ts'
import { apiPath, withQuery } from './apiPath.ts'
import type { RemoteRequestOptions } from './core.ts'
import { operationEnded } from './endedOperations.ts'
import { isAnswerMissing, OUTCOME_UNKNOWN, RemoteRequestError } from './errors.ts'

type Errand = {
  send(path: string, options?: RemoteRequestOptions): Promise<unknown>
  /** How long a lost connection is waited for before the host has said that it got the request. A read needs none. */
  patienceMs?: number | undefined
  /** For how long after the request a host that works on it may be out of reach. */
  limitMs: number
}

/** The event that work has ended may get lost with the connection. */
const LOOK_AGAIN_MS = 5000
const RECONNECT_MS = 1000
const QUESTION_LIMIT_MS = 10_000
const CLOCKS_DIFFER_MS = 1000
/** A network takes about as long to come back after a sleep. */
const WAKING_MS = 30_000

const LaterAnswerSchema = z.strictObject({ operationId: nonEmpty })
const NoAnswerSchema = z.union([
  z.strictObject({ knownForMs: z.number() }),
  /** Of older hosts, which can't know how long the question took. */
  z.strictObject({ neverCame: z.boolean() }),
])

/**
 * Sends a change and answers what became of it, also when the connection breaks on the way: the request has a name, under
 * which the host tells its outcome afterwards. It is sent again only when the host is sure that it never came. Holds no
 * connection for as long as the host works. Older hosts choose the name themselves, and only for what takes long.
 */
export async function carryOut(
  { send, patienceMs, limitMs }: Errand,
  path: string,
  options: RemoteRequestOptions,
): Promise<unknown> {
  const sentAt = Date.now()
  const name = crypto.randomUUID()
  const request = { ...options, headers: { ...options.headers, [HEADERS.answersLater]: name } }
  let answer = await send(path, request).catch((loss: unknown) => {
    if (patienceMs === undefined || !isLost(loss) || loss.requestPhase !== 'dispatched') throw loss
    return findOut(loss, Date.now() + patienceMs)
  })
  for (;;) {
    const { data } = LaterAnswerSchema.safeParse(answer)
    if (!data) return answer
    await operationEnded(data.operationId, LOOK_AGAIN_MS)
    const deadline = Math.max(sentAt + limitMs, Date.now() + WAKING_MS)
    answer = await ask(data.operationId, deadline).catch((error: unknown) => {
      // The host was at work on it. Only the question has failed.
      const isOpen = isUnknown(error) || isLost(error)
      throw isOpen && patienceMs !== undefined ? unknownOutcome(error, options) : error
    })
  }

  async function findOut(loss: RemoteRequestError, deadline: number): Promise<unknown> {
    for (;;) {
      const found = await ask(name, deadline, sentAt).catch((error: unknown) => {
        throw isLost(error) || isUnknown(error) ? loss : error
      })
      const { data: nothing } = NoAnswerSchema.safeParse(found)
      if (!nothing) return found
      // By the clock, which goes on while a device sleeps.
      const neverCame =
        'knownForMs' in nothing
          ? nothing.knownForMs > Date.now() - sentAt + CLOCKS_DIFFER_MS
          : nothing.neverCame
      // A host that has started anew can't tell. Older ones don't know messages again.
      const mayRepeat = options.comesOnce && 'knownForMs' in nothing
      // Callers know what to do about a lost connection.
      if (!neverCame && !mayRepeat) throw loss
      try {
        return await send(path, request)
      } catch (error) {
        if (!isLost(error) || Date.now() > deadline) throw error
      }
      // Something on the way may cut off this request, and let the question through.
      await pause()
    }
  }

  /** Asks a host out of reach again until the deadline. */
  async function ask(operationId: string, deadline: number, since?: number): Promise<unknown> {
    let lastAskedAt = Date.now()
    for (;;) {
      const whenLost = since === undefined ? {} : { sentMsAgo: Date.now() - since, judges: true }
      const question = withQuery(apiPath`/api/operations/${operationId}`, whenLost)
      try {
        return await send(question, { signal: options.signal, timeoutMs: QUESTION_LIMIT_MS })
      } catch (error) {
        const now = Date.now()
        // The device has slept meanwhile.
        if (now - lastAskedAt > WAKING_MS) deadline = Math.max(deadline, now + WAKING_MS)
        lastAskedAt = now
        if (!isLost(error) || now >= deadline) throw error
      }
      await pause()
    }
  }
}

/**
 * Sends what may come twice without harm until it has arrived. After a sleep or a long attempt the connection gets its time
 * anew, but not for ever: something on the way may cut off whatever takes long.
 */
export async function sendUntilArrived<Answer>(
  send: () => Promise<Answer>,
  patienceMs: number,
): Promise<Answer> {
  let deadline = 0
  let lastLostAt = -Infinity
  let uncertain: unknown
  for (let patiences = 3; ;) {
    try {
      return await send()
    } catch (error) {
      const now = Date.now()
      if (now - lastLostAt > WAKING_MS && patiences-- > 0) deadline = now + patienceMs
      lastLostAt = now
      if (!isLost(error)) throw error
      if (error.requestMayHaveCommitted) uncertain ??= error
      // That the last try never left says nothing about the first.
      if (now >= deadline) throw uncertain ?? error
    }
    await pause()
  }
}

/**
 * What need not have a name: keys and pointers, which come too often, tickets and tokens, which are asked for again, and
 * commands with an id, whose callers look at the host's state by themselves.
 */
export function isRemembered(path: string, options: RemoteRequestOptions): boolean {
  const { method = 'GET', rawBody, mutation, headers = {} } = options
  if (method === 'GET' || rawBody || (mutation && HEADERS.commandId in headers)) return false
  return path.startsWith('/api/') && !PASSING.test(path.split('?', 1)[0]!)
}

const PASSING =
  /^\/api\/(auth|browser|catalog|profile|push)\/|\/devices(\/|$)|\/media-\w+$|\/terminal\/(write|resize)$|ticket$/

const pause = () => new Promise((resolve) => setTimeout(resolve, RECONNECT_MS))

/** The host has started anew since, or is one that chooses the names itself. */
const isUnknown = (error: unknown) =>
  error instanceof RemoteRequestError && error.code === 'operation_unknown'

function isLost(error: unknown): error is RemoteRequestError {
  return error instanceof RemoteRequestError && (error.status === 429 || isAnswerMissing(error))
}

function unknownOutcome(cause: unknown, { mutation = false }: RemoteRequestOptions): RemoteRequestError {
  return new RemoteRequestError(
    t("The connection broke before the host could answer. Check whether it's done before you try again."),
    504,
    OUTCOME_UNKNOWN,
    { cause, requestMayHaveCommitted: mutation },
  )
}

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
  /**
   * How long to retry if the connection breaks before the host has confirmed the request. Undefined for
   * reads, which fail immediately.
   */
  patienceMs?: number | undefined
  /** How long after sending a request to keep asking for its outcome while the host is unreachable. */
  limitMs: number
}

/** How often to check on running work, since the event that reports its end can get lost. */
const LOOK_AGAIN_MS = 5000
const RECONNECT_MS = 1000
const QUESTION_LIMIT_MS = 10_000
const CLOCKS_DIFFER_MS = 1000
/** How long the network may take to return after a device wakes up. */
const WAKING_MS = 30_000

const LaterAnswerSchema = z.strictObject({ operationId: nonEmpty })
const NoAnswerSchema = z.union([
  z.strictObject({ knownForMs: z.number() }),
  /**
   * The answer of older hosts, which decide themselves whether the change never arrived. They can be wrong,
   * because they don't know how long the client's question about the change was delayed on its way.
   */
  z.strictObject({ neverCame: z.boolean() }),
])

/**
 * Sends a change and returns its outcome, even if the connection breaks on the way. The request includes an
 * id by which the host can be asked for the outcome later. The request is only sent again if it certainly
 * never arrived, or if the host would recognize it as a duplicate. No connection stays open while the host
 * works. Older hosts choose the id themselves, and only for long-running work.
 */
export async function sendAndResolveOutcome(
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
      // The host has already started on the change. If only asking for the outcome failed, the outcome is
      // unknown.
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
      // The request never arrived if the host remembers all requests since before it was sent, but not this
      // one. Measure the time since sending with the system clock, which also advances while the device
      // sleeps.
      const neverCame =
        'knownForMs' in nothing
          ? nothing.knownForMs > Date.now() - sentAt + CLOCKS_DIFFER_MS
          : nothing.neverCame
      // A host that has restarted can't say whether the request arrived. It may then only be repeated if the
      // host recognizes duplicates, which hosts that send `knownForMs` do for messages.
      const mayRepeat = options.isDeduplicated && 'knownForMs' in nothing
      // The host may have received the request, so don't repeat it. Callers handle the lost connection
      // themselves.
      if (!neverCame && !mayRepeat) throw loss
      try {
        return await send(path, request)
      } catch (error) {
        if (!isLost(error) || Date.now() > deadline) throw error
      }
      // Pause before the next attempt. If a proxy cuts off this request every time, but not the request for
      // its outcome, this would otherwise be a tight loop.
      await pause()
    }
  }

  /** Asks the host for the operation's outcome, and retries until the deadline while it is unreachable. */
  async function ask(operationId: string, deadline: number, since?: number): Promise<unknown> {
    let lastAskedAt = Date.now()
    for (;;) {
      const whenLost = since === undefined ? {} : { sentMsAgo: Date.now() - since, judges: true }
      const question = withQuery(apiPath`/api/operations/${operationId}`, whenLost)
      try {
        return await send(question, { signal: options.signal, timeoutMs: QUESTION_LIMIT_MS })
      } catch (error) {
        const now = Date.now()
        // The device was asleep, so give the network time to return.
        if (now - lastAskedAt > WAKING_MS) deadline = Math.max(deadline, now + WAKING_MS)
        lastAskedAt = now
        if (!isLost(error) || now >= deadline) throw error
      }
      await pause()
    }
  }
}

/**
 * Repeats an idempotent request until it arrives or a deadline has passed. The deadline is extended if the
 * device was asleep or an attempt took long. This is limited to a few times, or it would never end if a proxy
 * cuts off every long request.
 */
export async function sendUntilArrived<Answer>(
  send: () => Promise<Answer>,
  patienceMs: number,
): Promise<Answer> {
  let deadline = 0
  let lastLostAt = -Infinity
  let uncertainError: unknown
  for (let patiences = 3; ;) {
    try {
      return await send()
    } catch (error) {
      const now = Date.now()
      if (now - lastLostAt > WAKING_MS && patiences-- > 0) deadline = now + patienceMs
      lastLostAt = now
      if (!isLost(error)) throw error
      if (error.requestMayHaveCommitted) uncertainError ??= error
      // An earlier attempt may have arrived even if the last one was never sent. In this case, throw the
      // error that says so.
      if (now >= deadline) throw uncertainError ?? error
    }
    await pause()
  }
}

/**
 * Whether the host has to remember the request's outcome. That isn't needed for key presses and pointer
 * events, which are too frequent, for tickets and tokens, which can be requested again, and for commands with
 * an id, whose callers check the host's state themselves.
 */
export function isRemembered(path: string, options: RemoteRequestOptions): boolean {
  const { method = 'GET', rawBody, mutation, headers = {} } = options
  if (method === 'GET' || rawBody || (mutation && HEADERS.commandId in headers)) return false
  return path.startsWith('/api/') && !PASSING.test(path.split('?', 1)[0]!)
}

const PASSING =
  /^\/api\/(auth|browser|catalog|profile|push)\/|\/devices(\/|$)|\/media-\w+$|\/terminal\/(write|resize)$|ticket$/

const pause = () => new Promise((resolve) => setTimeout(resolve, RECONNECT_MS))

/**
 * Whether the host doesn't know the operation, because it has restarted or because it is an older one that
 * chooses the ids itself.
 */
const isUnknown = (error: unknown) =>
  error instanceof RemoteRequestError && error.code === 'operation_unknown'

function isLost(error: unknown): error is RemoteRequestError {
  return error instanceof RemoteRequestError && (error.status === 429 || isAnswerMissing(error))
}

function unknownOutcome(cause: unknown, { mutation = false }: RemoteRequestOptions): RemoteRequestError {
  return new RemoteRequestError(
    t("The connection was lost before the host could answer. Check whether it's done before you try again."),
    504,
    OUTCOME_UNKNOWN,
    { cause, requestMayHaveCommitted: mutation },
  )
}

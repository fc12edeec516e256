import { randomUUID } from 'node:crypto'
import type { EventHub } from '../events/eventHub.ts'
import { HostError } from './hostError.ts'
import { get, type Route } from './route.ts'
import type { Session } from './session.ts'

type Outcome = { value: unknown } | { error: unknown }
type Operation = { ended: Promise<Outcome>; outcome?: Outcome; isAwaited: boolean }

/** Requests that take longer than this get an operation id instead of their result. */
const PATIENCE_MS = 1000
/** How long an outcome is kept after the operation has ended. */
const KEPT_FOR_MS = 30 * 60_000
/**
 * Older clients let the host judge whether a request that got no answer has ever arrived. They send the
 * request's age (`sentMsAgo`), but the question itself may take up to this long to arrive, so the request may
 * be older by this much.
 */
const LATEST_QUESTION_MS = 60_000

/**
 * Lets clients fetch the result of long-running requests later. A browser opens only six connections to a
 * host for all its windows, and each slow request would occupy one until it ends. Instead, the host
 * answers with an operation id after a second, publishes an event when the operation has ended, and the
 * client then asks for the outcome.
 *
 * Clients choose the operation id, so that they can also ask for the outcome when the
 * connection broke before any answer.
 */
export function createLaterAnswers(events: Pick<EventHub, 'publish'>) {
  const operations = new Map<string, Operation>()
  const startedAt = performance.now()

  function begin(operationId: string, key: string, run: () => Promise<unknown>): Operation {
    const ended = run().then<Outcome, Outcome>(
      (value) => ({ value }),
      (error: unknown) => ({ error }),
    )
    const operation: Operation = { ended, isAwaited: false }
    operations.set(key, operation)
    void ended.then((outcome) => {
      operation.outcome = outcome
      if (operation.isAwaited) events.publish({ type: 'operation-ended', operationId })
      setTimeout(() => operations.delete(key), KEPT_FOR_MS).unref()
    })
    return operation
  }

  /**
   * Runs the work, or joins the running operation if the client repeats a request with the same operation id.
   */
  async function answer(session: Session, name: string, run: () => Promise<unknown>): Promise<unknown> {
    const operationId = isOwnName(name) ? name : randomUUID()
    const key = keyOf(session, operationId)
    const operation = operations.get(key) ?? begin(operationId, key, run)
    const patience = new Promise<undefined>((resolve) => setTimeout(resolve, PATIENCE_MS, undefined).unref())
    await Promise.race([operation.ended, patience])
    return answerNow(operation, operationId)
  }

  const route: Route = get('/api/operations/:operationId', 'session:read', ({ params, query, session }) => {
    const { operationId } = params
    const operation = operations.get(keyOf(session, operationId))
    if (operation) return answerNow(operation, operationId)
    const sentMsAgo = query.get('sentMsAgo')
    // If a request got no answer, the client asks whether the host has received it. Answer this question
    // instead of failing.
    if (sentMsAgo !== null) {
      const knownForMs = Math.min(performance.now() - startedAt, KEPT_FOR_MS)
      if (query.has('judges')) return { knownForMs }
      return { neverCame: Number(sentMsAgo) + LATEST_QUESTION_MS < knownForMs }
    }
    throw new HostError(
      404,
      'operation_unknown',
      'The result is unknown, because the host has restarted since.',
    )
  })
  return { answer, route }
}

const keyOf = (session: Session, operationId: string) => `${session.id} ${operationId}`

/**
 * Whether the client has sent an operation id. Older clients only send a short flag, which means that they
 * can fetch the result later.
 */
const isOwnName = (name: string) => name.length >= 16

function answerNow(operation: Operation, operationId: string): unknown {
  const { outcome } = operation
  if (!outcome) {
    operation.isAwaited = true
    return { operationId }
  }
  if ('error' in outcome) throw outcome.error
  return outcome.value
}

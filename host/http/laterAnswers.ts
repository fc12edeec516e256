import { randomUUID } from 'node:crypto'
import type { EventHub } from '../events/eventHub.ts'
import { HostError } from './hostError.ts'
import { get, type Route } from './route.ts'
import type { Session } from './session.ts'

type Outcome = { value: unknown } | { error: unknown }
type Operation = { ended: Promise<Outcome>; outcome?: Outcome; isAwaited: boolean }

/** What takes longer than this is answered later. */
const PATIENCE_MS = 1000
/** Then nobody will ask any more. */
const KEPT_FOR_MS = 30 * 60_000
/** A question of clients that leave it to us may take this long to get here, and its request is that much older by then. */
const LATEST_QUESTION_MS = 60_000

/**
 * A browser has six connections to a host for all its windows, and whatever takes long would hold one until its end. Such
 * work is answered with a name at once. An event tells that it has ended, and the client then asks for the outcome.
 *
 * Clients choose the name themselves, so they can ask for the outcome, too, when the connection broke before any answer came.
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

  /** Runs the work, unless the same name has come before: then the request is a repeated one. */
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
    // Nobody has heard yet that the host got this one. That it didn't is no error.
    if (sentMsAgo !== null) {
      const knownForMs = Math.min(performance.now() - startedAt, KEPT_FOR_MS)
      if (query.has('judges')) return { knownForMs }
      return { neverCame: Number(sentMsAgo) + LATEST_QUESTION_MS < knownForMs }
    }
    throw new HostError(
      404,
      'operation_unknown',
      'Nobody knows how this ended: the host has started anew since.',
    )
  })
  return { answer, route }
}

const keyOf = (session: Session, operationId: string) => `${session.id} ${operationId}`

/** Older clients only say that they can wait. */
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

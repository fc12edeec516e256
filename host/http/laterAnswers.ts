import { randomUUID } from 'node:crypto'
import type { EventHub } from '../events/eventHub.ts'
import { HostError } from './hostError.ts'
import { get, type Route } from './route.ts'
import type { Session } from './session.ts'

type Outcome = { value: unknown } | { error: unknown }
type Operation = { sessionId: string; outcome?: Outcome }

/** What takes longer than this is answered later. */
const PATIENCE_MS = 1000
/** Then nobody will ask any more. */
const KEPT_FOR_MS = 30 * 60_000

/**
 * A browser has six connections to a host for all its windows, and whatever takes long would hold one until its end. Such
 * work is answered with a name at once. An event tells that it has ended, and the client then asks for the outcome.
 */
export function createLaterAnswers(events: Pick<EventHub, 'publish'>) {
  const operations = new Map<string, Operation>()

  async function answer(session: Session, work: Promise<unknown>): Promise<unknown> {
    const ended = work.then<Outcome, Outcome>(
      (value) => ({ value }),
      (error: unknown) => ({ error }),
    )
    const patience = new Promise<undefined>((resolve) => setTimeout(resolve, PATIENCE_MS, undefined).unref())
    const early = await Promise.race([ended, patience])
    if (early) return settle(early)
    const operationId = randomUUID()
    const operation: Operation = { sessionId: session.id }
    operations.set(operationId, operation)
    void ended.then((outcome) => {
      operation.outcome = outcome
      events.publish({ type: 'operation-ended', operationId })
      setTimeout(() => operations.delete(operationId), KEPT_FOR_MS).unref()
    })
    return { operationId }
  }

  const route: Route = get('/api/operations/:operationId', 'session:read', ({ params, session }) => {
    const { operationId } = params
    const operation = operations.get(operationId)
    if (operation?.sessionId !== session.id) {
      throw new HostError(
        404,
        'operation_unknown',
        'Nobody knows how this ended: the host has started anew since.',
      )
    }
    return operation.outcome ? settle(operation.outcome) : { operationId }
  })
  return { answer, route }
}

function settle(outcome: Outcome): unknown {
  if ('error' in outcome) throw outcome.error
  return outcome.value
}

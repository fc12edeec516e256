/* Hosts answer long work later, so that it holds no connection. An event says when the outcome can be fetched. */

const waiting = new Map<string, () => void>()
/** Events that came before anybody waited. */
const early = new Set<string>()
const MAX_EARLY = 100

/** Takes any event of a host. */
export function noteEndedOperation(event: { type: string; operationId?: unknown }): void {
  if (event.type !== 'operation-ended') return
  const operationId = String(event.operationId)
  const resolve = waiting.get(operationId)
  if (resolve) return resolve()
  early.add(operationId)
  if (early.size > MAX_EARLY) early.delete([...early][0]!)
}

/** Resolves with the event, or when it is time to look: it may have got lost. */
export async function operationEnded(operationId: string, limitMs: number): Promise<void> {
  if (early.delete(operationId)) return
  let timer: ReturnType<typeof setTimeout> | undefined
  await new Promise<void>((resolve) => {
    waiting.set(operationId, resolve)
    timer = setTimeout(resolve, limitMs)
  })
  clearTimeout(timer)
  waiting.delete(operationId)
}

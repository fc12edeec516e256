/*
 * Hosts answer long-running requests later, so that no connection has to stay open. An event reports when the
 * outcome can be fetched.
 */

const waiting = new Map<string, () => void>()
/** Ids of operations whose end was reported before anybody waited for it. */
const early = new Set<string>()
const MAX_EARLY = 100

/**
 * Call this with every event from a host. If an operation has ended, `operationEnded` resolves for its id.
 */
export function noteEndedOperation(event: { type: string; operationId?: unknown }): void {
  if (event.type !== 'operation-ended') return
  const operationId = String(event.operationId)
  const resolve = waiting.get(operationId)
  if (resolve) return resolve()
  early.add(operationId)
  if (early.size > MAX_EARLY) early.delete([...early][0]!)
}

/**
 * Waits until the host reports the end of an operation, but at most for `limitMs`, since that event can get
 * lost.
 */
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

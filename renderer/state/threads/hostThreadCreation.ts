import type { FirstMessage } from '../../contracts/records/threads/threadCommand.ts'

/*
 * Threads whose row exists here while their host may not know them yet. The record says how far the creation got, and
 * keeps what a repeated start must send unchanged.
 */

export type PendingHostThreadCreation = {
  /** Makes a repeated start a replay instead of a second one. */
  commandId: string
  isNewWorktree?: boolean
  /** As last sent together with the thread, to a host that takes both at once. */
  firstMessage?: FirstMessage
  /** The host holds the thread's row. */
  metadataCreated?: boolean
  metadataCreationUncertain?: boolean
  /** The start as last sent. */
  replay?: Record<string, unknown>
  /** Resolves true when the thread is being removed: a launch on its way stops. */
  removal?: Promise<boolean>
}

const pending = new Map<string, PendingHostThreadCreation>()
const waiting = new Map<string, Set<() => void>>()
const LONGEST_CREATION_MS = 5000

export function pendingHostThreadCreation(threadId: string): PendingHostThreadCreation | undefined {
  return pending.get(threadId)
}

/** Lists of the host may lack the thread, and say nothing about it. */
export function isUnconfirmedByHost(threadId: string): boolean {
  const creation = pending.get(threadId)
  return creation !== undefined && !creation.metadataCreated
}

/** Resolves once the host can be asked about the thread, or after a while: it may be out of reach. */
export function whenHostCanKnowThread(threadId: string): Promise<void> {
  if (!isOnItsWay(threadId)) return Promise.resolve()
  return new Promise((resolve) => {
    const waiters = waiting.get(threadId) ?? new Set()
    const settle = () => {
      clearTimeout(timer)
      waiters.delete(settle)
      if (waiters.size === 0) waiting.delete(threadId)
      resolve()
    }
    const timer = setTimeout(settle, LONGEST_CREATION_MS)
    waiting.set(threadId, waiters.add(settle))
  })
}

function isOnItsWay(threadId: string): boolean {
  const creation = pending.get(threadId)
  return creation !== undefined && !creation.metadataCreated && !creation.metadataCreationUncertain
}

function tellWaiting(threadId: string): void {
  if (!isOnItsWay(threadId)) for (const settle of waiting.get(threadId) ?? []) settle()
}

/** A removal that is under way stays noted. */
export function recordHostThreadCreation(threadId: string, creation: PendingHostThreadCreation): void {
  const removal = creation.removal ?? pending.get(threadId)?.removal
  pending.set(threadId, { ...creation, ...(removal && { removal }) })
}

export function markHostThreadCreated(threadId: string): void {
  update(threadId, { metadataCreated: true, metadataCreationUncertain: false })
}

export function markHostThreadCreationUncertain(threadId: string): void {
  update(threadId, { metadataCreationUncertain: true })
}

export function noteFirstMessage(threadId: string, firstMessage: FirstMessage): void {
  update(threadId, { firstMessage })
}

/** The start failed for certain. The next one is a new command with a payload of its own. */
export function markHostThreadCreationFailed(
  threadId: string,
  { metadataCreated }: { metadataCreated: boolean },
): void {
  const creation = pending.get(threadId)
  if (!creation) return
  const { replay: _replay, metadataCreationUncertain: _uncertain, ...rest } = creation
  pending.set(threadId, { ...rest, commandId: crypto.randomUUID(), metadataCreated })
}

/** Notes that the thread is being removed. The answer tells whether the removal succeeded. */
export function registerHostThreadRemoval(threadId: string): (isRemoved: boolean) => void {
  let settle: (isRemoved: boolean) => void = () => undefined
  const removal = new Promise<boolean>((resolve) => {
    settle = resolve
  })
  update(threadId, { removal })
  return settle
}

export function clearPendingHostThreadCreation(threadId: string): void {
  pending.delete(threadId)
  tellWaiting(threadId)
}

function update(threadId: string, change: Partial<PendingHostThreadCreation>): void {
  const creation = pending.get(threadId)
  if (creation) pending.set(threadId, { ...creation, ...change })
  tellWaiting(threadId)
}

import type { FirstMessage } from '../../contracts/records/threads/threadCommand.ts'

/*
 * Threads that exist in this window, but perhaps not on their host yet. Each record contains how far the
 * creation got, and what a retried start must send unchanged.
 */

export type PendingHostThreadCreation = {
  /** Makes a retried start idempotent. */
  commandId: string
  isNewWorktree?: boolean
  /**
   * The first message, recorded before it is sent to the host. If it is uncertain whether the host got it, a
   * retry repeats it unchanged.
   */
  firstMessage?: FirstMessage
  /** Whether the host has stored the thread. */
  metadataCreated?: boolean
  metadataCreationUncertain?: boolean
  /** The start request as last sent. A retry repeats it unchanged. */
  replay?: Record<string, unknown>
  /**
   * Set while the thread is being removed. Resolves to whether it was removed. If so, a launch that is still
   * running must stop.
   */
  removal?: Promise<boolean>
}

const pending = new Map<string, PendingHostThreadCreation>()
const waiting = new Map<string, Set<() => void>>()
const LONGEST_CREATION_MS = 5000

export function pendingHostThreadCreation(threadId: string): PendingHostThreadCreation | undefined {
  return pending.get(threadId)
}

/** Whether the host may not have the thread yet. Its absence from the host's lists then means nothing. */
export function isUnconfirmedByHost(threadId: string): boolean {
  const creation = pending.get(threadId)
  return creation !== undefined && !creation.metadataCreated
}

/**
 * Resolves when the host should have created the thread, so that it can answer questions about it. Also
 * resolves after a while, since the host may be unreachable.
 */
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

/** Records how far the thread's creation on its host has got. Keeps a removal that is in progress. */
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

/**
 * Records that the start has definitely failed. The next attempt then counts as a new command, with its own
 * id and content.
 */
export function markHostThreadCreationFailed(
  threadId: string,
  { metadataCreated }: { metadataCreated: boolean },
): void {
  const creation = pending.get(threadId)
  if (!creation) return
  const { replay: _replay, metadataCreationUncertain: _uncertain, ...rest } = creation
  pending.set(threadId, { ...rest, commandId: crypto.randomUUID(), metadataCreated })
}

/** Records that the thread is being removed. Call the returned function with whether it was removed. */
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

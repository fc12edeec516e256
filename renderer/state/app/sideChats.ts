import { createHolders } from './holders.ts'

/*
 * Threads shown as side chats: hidden from the lists, and visible to the user although no pane shows them. The host
 * tells which ones are open in its windows; a side chat that this window mounts holds its own id besides.
 */

let reported: ReadonlySet<string> = new Set()
const retained = createHolders()

export function replaceSideChatThreadIds(threadIds: Iterable<string>): void {
  reported = new Set(threadIds)
}

export function currentSideChatThreadIds(): ReadonlySet<string> {
  return new Set([...reported, ...retained.ids()])
}

export function isSideChatThread(threadId: string): boolean {
  return reported.has(threadId) || retained.has(threadId)
}

/** The answer releases the thread. */
export const retainSideChatThread = retained.hold

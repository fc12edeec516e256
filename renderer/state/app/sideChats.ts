import { createHolders } from './holders.ts'

/*
 * Threads open as side chats: hidden from the lists, and visible to the user although no pane shows them. The
 * host reports the side chats open in its windows. A side chat mounted in this window also retains its own
 * id.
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

/** Returns a function that releases the thread. */
export const retainSideChatThread = retained.hold

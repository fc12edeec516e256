import { createHolders } from './holders.ts'

/*
 * Threads that are open as side chats: hidden from the lists, and visible to the user although no pane shows
 * them. The desktop shell reports the side chats that are open in its windows. A side chat in this window
 * also adds itself.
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

/** Counts the thread as an open side chat until the returned function is called. */
export const retainSideChatThread = retained.hold

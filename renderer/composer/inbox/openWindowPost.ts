import { isSideChatOrThreadWindow } from '../../runtime/bridge.ts'
import { useThreadWindowsStore } from '../../state/app/threadWindows.ts'

const hasOwnWindow = (threadId: string) => useThreadWindowsStore.getState().ownWindowThreadIds.has(threadId)

/**
 * A thread in a window of its own has its composer there: in this window's inbox, what is meant for it would wait unseen
 * while its message goes out. Answers a function that hands an item over, or tells that the thread is here.
 */
export function openWindowPost<Item>(
  name: string,
  take: (threadId: string, item: Item) => void,
): (threadId: string, item: Item) => boolean {
  if (typeof window === 'undefined') return () => false
  const channel = new BroadcastChannel(`quorvane-composer-${name}`)
  channel.addEventListener('message', ({ data }: MessageEvent<{ threadId: string; item: Item }>) => {
    if (isSideChatOrThreadWindow() && hasOwnWindow(data.threadId)) take(data.threadId, data.item)
  })
  return (threadId, item) => {
    if (isSideChatOrThreadWindow() || !hasOwnWindow(threadId)) return false
    // oxlint-disable-next-line unicorn/require-post-message-target-origin -- a channel has none
    channel.postMessage({ threadId, item })
    return true
  }
}

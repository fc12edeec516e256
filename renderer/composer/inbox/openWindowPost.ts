import { isSideChatOrThreadWindow } from '../../runtime/bridge.ts'
import { useThreadWindowsStore } from '../../state/app/threadWindows.ts'

const hasOwnWindow = (threadId: string) => useThreadWindowsStore.getState().ownWindowThreadIds.has(threadId)

/**
 * Returns a function that passes an item to the window of its thread. It returns false if the thread has no
 * window of its own. An item in this window's inbox would never reach a composer that is in another one.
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

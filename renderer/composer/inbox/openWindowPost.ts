import { isSideChatOrThreadWindow } from '../../runtime/bridge.ts'
import { useThreadWindowsStore } from '../../state/app/threadWindows.ts'

const hasOwnWindow = (threadId: string) => useThreadWindowsStore.getState().ownWindowThreadIds.has(threadId)

/**
 * Returns a function that passes content for a thread's composer to the thread's separate window. It returns
 * false if there is no such window, or if this window is itself a separate one. The caller must then handle
 * the content here.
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
    // oxlint-disable-next-line unicorn/require-post-message-target-origin -- channels have no target origin
    channel.postMessage({ threadId, item })
    return true
  }
}

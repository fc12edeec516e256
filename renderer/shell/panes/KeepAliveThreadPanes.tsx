/*
 * Renders a hidden terminal for each thread id in `keepAlivePaneIds` that still qualifies. The
 * filter runs on app store changes, so a terminal is unmounted here as soon as its thread is
 * shown, archived, done or gone.
 */
import { DeferredThreadTerminalHost } from '../deferred/deferredFeatures.ts'
import { useShallow } from 'zustand/shallow'
import { useAppStore } from '../../state/app/store.ts'
import { threadsById, useThread } from '../../state/selectors/records.ts'
import { shownPanes } from '../../state/view/viewPanes.ts'

/** Keeps the terminals of recently shown threads mounted off screen, so that they go on processing output. */
export function KeepAliveThreadPanes() {
  // The filter returns a new array each time. `useShallow` compares the ids, so that unrelated
  // store changes cause no render.
  const threadIds = useAppStore(
    useShallow(({ keepAlivePaneIds, threads, view }) =>
      keepAlivePaneIds.filter((id) => {
        const thread = threadsById(threads).get(id)
        if (!thread || thread.archived || thread.done || thread.presentationMode === 'gui') return false
        // A thread that is on screen already has its own pane, and must not get a second terminal
        // here.
        return !shownPanes(view).includes(id)
      }),
    ),
  )
  if (threadIds.length === 0) return null
  return (
    <div inert className="invisible fixed top-0 left-[-10000px] overflow-hidden">
      {threadIds.map((threadId) => (
        <KeptTerminal key={threadId} threadId={threadId} />
      ))}
    </div>
  )
}

function KeptTerminal({ threadId }: { threadId: string }) {
  const thread = useThread(threadId)
  if (!thread) return null
  // An invisible element still has a layout, unlike one with `display: none`, so the terminal gets
  // a real box of 800 by 480 pixels.
  return (
    <div className="h-[480px] w-[800px]">
      <DeferredThreadTerminalHost threadId={threadId} status={thread.status} hidden />
    </div>
  )
}

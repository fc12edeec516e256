/*
 * Ties per-thread work to the panes on screen: while a thread is shown, its runtime events are
 * retained and its images are prefetched, and both stop when it leaves. One list of shown thread
 * ids drives that work and also marks the threads as viewed. Announcing, naming the view, resuming
 * and unloading depend on `isEnabled` instead. Disabling empties the list, so the per-thread work
 * stops too.
 */
import { useEffect, useRef } from 'react'
import { useShallow } from 'zustand/shallow'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { retainRendererEventInterest } from '../../runtime/interests.ts'
import { useAppStore } from '../../state/app/store.ts'
import { threadsById } from '../../state/selectors/records.ts'
import { shownPanes } from '../../state/view/viewPanes.ts'
import { resumeVisibleInactiveThreads } from '../../threads/actions/sessions/resumeThread.ts'
import { unloadStaleThreads } from '../../threads/actions/sessions/unloadStaleThreads.ts'
import { acknowledgeSeenThreads } from './acknowledgeSeenThreads.ts'
import { announceThreads } from './announceThreads.ts'
import { watchThreadImagePrefetch } from './imagePrefetch.ts'
import { nameOpenView } from './nameOpenView.ts'

const UNLOAD_CHECK_MS = 60_000

/**
 * The main window's effects for the threads in its panes. Also unloads threads that weren't used for some
 * time.
 */
export function useRootThreadEffects(isEnabled: boolean): void {
  // `useShallow` keeps the previous array while the ids are equal. Without it, `filter` would
  // return a new array at every store change, and the effects below would run each time. Pane ids
  // without a thread record are left out.
  const threadIds = useAppStore(
    useShallow(({ view, threads }) =>
      isEnabled ? shownPanes(view).filter((id) => threadsById(threads).has(id)) : [],
    ),
  )
  useForEachThread(threadIds, retainEvents)
  useForEachThread(threadIds, watchThreadImagePrefetch)
  useEffect(acknowledgeSeenThreads, [])
  useEffect(() => (isEnabled ? announceThreads() : undefined), [isEnabled])
  useEffect(() => (isEnabled ? nameOpenView() : undefined), [isEnabled])
  useEffect(() => {
    if (isEnabled) resumeVisibleInactiveThreads()
  }, [isEnabled])
  useEffect(() => {
    if (threadIds.length > 0) useAppStore.getState().markThreadsViewed(threadIds)
  }, [threadIds])

  // A setting of 0 turns unloading off. Because only the boolean is selected, a change from 30 to
  // 60 minutes doesn't restart the timer.
  const unloads = useSharedSettingsStore((settings) => settings.staleThreadUnloadMinutes > 0)
  useEffect(() => {
    if (!isEnabled || !unloads) return
    const timer = setInterval(() => unloadStaleThreads(), UNLOAD_CHECK_MS)
    return () => clearInterval(timer)
  }, [isEnabled, unloads])
}

function retainEvents(threadId: string): () => void {
  const interest = retainRendererEventInterest('runtime', threadId)
  return () => interest.release()
}

/**
 * Runs `start` for each thread that is added to the list, and its cleanup when the thread is removed. Doesn't
 * restart it for the threads that stay.
 */
function useForEachThread(threadIds: readonly string[], start: (threadId: string) => () => void): void {
  const stops = useRef(new Map<string, () => void>())
  useEffect(() => {
    // If a and b are running and the new list is b and c, this stops a, starts c and leaves b
    // alone.
    const running = stops.current
    for (const [threadId, stop] of running)
      if (!threadIds.includes(threadId) && running.delete(threadId)) stop()
    for (const threadId of threadIds) if (!running.has(threadId)) running.set(threadId, start(threadId))
  }, [threadIds, start])
  // The effect above has no cleanup, because that would stop every thread whenever the list
  // changes. This one stops the remaining threads on unmount. Emptying the map lets a second
  // mount, as in React's strict mode, start them again.
  useEffect(() => {
    const running = stops.current
    return () => {
      for (const stop of running.values()) stop()
      running.clear()
    }
  }, [])
}

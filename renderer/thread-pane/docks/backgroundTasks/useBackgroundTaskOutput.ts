/*
 * Reads a background task's output from the host and passes it to React. A follower object holds
 * the state, an effect starts and stops it as visibility changes, and each read runs the task's
 * output action through `invokeTaskAction`.
 */
import { use, useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react'
import type { BackgroundTask } from '../../../contracts/records/threads/runtimeEvent.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { PanelVisibleContext } from '../../../shell/chrome/panelContexts.ts'
import { BackgroundTaskOutputFollower } from './BackgroundTaskOutputFollower.ts'

export type TaskAction = NonNullable<BackgroundTask['outputAction']>

export function invokeTaskAction(threadId: string, { id, payload = {} }: TaskAction): Promise<unknown> {
  return callHost('invokeThreadSessionAction', { threadId, actionId: id, payload })
}

/**
 * Polls a task's output, but only while it is visible. The component must be remounted for another task,
 * because the output of the first would stay.
 */
export function useBackgroundTaskOutput(
  threadId: string,
  { outputAction }: BackgroundTask,
  isExpanded: boolean,
) {
  const [follower] = useState(() => new BackgroundTaskOutputFollower())
  const isPageShown = useSyncExternalStore(subscribeToVisibility, () => !document.hidden)
  const isWanted = use(PanelVisibleContext) && isPageShown && isExpanded && outputAction !== undefined
  // An effect event sees the latest thread id and action, so a new action object doesn't restart
  // the polling.
  const read = useEffectEvent(async () => outputAction && invokeTaskAction(threadId, outputAction))
  // `start` returns the function that stops the polling, which React then runs as the effect's
  // cleanup.
  useEffect(() => (isWanted ? follower.start(() => read()) : undefined), [follower, isWanted])
  // These methods are passed without their object, so they must not depend on how they are called
  // for `this`.
  return { state: useSyncExternalStore(follower.subscribe, follower.getState), retry: follower.retry }
}

function subscribeToVisibility(listener: () => void): () => void {
  document.addEventListener('visibilitychange', listener)
  return () => document.removeEventListener('visibilitychange', listener)
}

import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { callHost } from '../../../runtime/bridge.ts'
import { currentSideChatThreadIds } from '../../../state/app/sideChats.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { useThreadWindowsStore } from '../../../state/app/threadWindows.ts'
import { getExperimentById } from '../../../state/app/useExperimentsStore.ts'
import { ports } from '../../ports.ts'
import { closeThreadSession } from './closeThreadSession.ts'

/**
 * Ends agents that nobody has needed for as long as the user set. Opening the thread wakes them again. A host does that by
 * itself: this window doesn't know what others show, nor, after it was asleep, which agents have begun to work since.
 */
export function unloadStaleThreads(now = Date.now()): void {
  for (const threadId of staleThreadIds(now)) ignoreFailure(unload(threadId, now)) // The next round tries again.
}

async function unload(threadId: string, now: number): Promise<void> {
  // What an agent has left running, such as a server, would end with it. Windows know that of shown threads only.
  const tasks = await callHost('readThreadBackgroundTasks', { threadId })
  if (tasks.length === 0 && staleThreadIds(now).includes(threadId)) await closeThreadSession(threadId)
}

function staleThreadIds(now: number): string[] {
  const { staleThreadUnloadMinutes } = useSharedSettingsStore.getState()
  if (staleThreadUnloadMinutes <= 0) return []
  const { threads, lastViewedAtByThreadId } = useAppStore.getState()
  const kept = shownThreadIds()
  const cutOff = now - staleThreadUnloadMinutes * 60_000
  return threads.flatMap((thread) => {
    const { id, status, sessionRef, updatedAt } = thread
    if (ports.owningHostAdapter(thread)) return []
    const lastUse = Math.max(Date.parse(updatedAt), lastViewedAtByThreadId[id] ?? 0)
    return status === 'idle' && sessionRef && !kept.has(id) && lastUse <= cutOff ? [id] : []
  })
}

/** In panes, hidden ones that stay mounted included, in windows of their own and beside other threads. */
function shownThreadIds(): Set<string> {
  const { view, keepAlivePaneIds } = useAppStore.getState()
  const candidates = view.kind === 'experiment' ? getExperimentById(view.experimentId)?.candidates : undefined
  return new Set([
    ...(view.kind === 'thread' ? view.panes : []),
    ...keepAlivePaneIds,
    ...useThreadWindowsStore.getState().ownWindowThreadIds,
    ...currentSideChatThreadIds(),
    ...(candidates ?? []).flatMap(({ threadId }) => threadId ?? []),
  ])
}

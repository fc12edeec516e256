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
 * Ends agents that nobody has used for the time that the user has set. Opening a thread resumes its agent.
 * Skips threads that a host stores, because hosts do this themselves: this window knows neither what other
 * windows show nor, after being suspended, which agents are working again.
 */
export function unloadStaleThreads(now = Date.now()): void {
  // Ignore failures, because the next run tries again.
  for (const threadId of staleThreadIds(now)) ignoreFailure(unload(threadId, now))
}

async function unload(threadId: string, now: number): Promise<void> {
  // Don't end an agent with background tasks, such as a server, because they would end with it. Ask the host
  // for them, because this window knows the tasks of shown threads only.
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

/**
 * Threads in panes (including hidden ones that stay mounted), in their own windows, in side chats, and in the
 * experiment on screen.
 */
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

import type { Thread } from '../../contracts/records/threads/thread.ts'
import { remoteThreadId } from '../../runtime/values/remoteIds.ts'
import { withFields } from '../../state/app/recordKeys.ts'
import { useAppStore } from '../../state/app/store.ts'
import { remoteServers } from '../servers/state.ts'

/** What events change in a thread; everything else comes with the host's lists. */
const mirrored = [
  'status',
  'attention',
  'canResumeWithConfig',
  'done',
  'doneAt',
  'updatedAt',
  'threadStatusSource',
  'sessionRef',
  'slashCommands',
  'sessionConfigOptions',
  'activeTurnStartedAt',
  'lastTurnStartedAt',
  'lastTurnEndedAt',
  'interruptedTurn',
] as const satisfies readonly (keyof Thread)[]

/**
 * Events reach the application store alone. The host's own row follows it, or the next page of rows would look like news
 * and bring the old state back.
 */
export function mirrorThreadState(connectionKey: string, hostThreadId: string): void {
  const { threads, pendingByThreadId } = useAppStore.getState()
  const threadId = remoteThreadId(connectionKey, hostThreadId)
  const shown = threads.find(({ id }) => id === threadId)
  if (!shown) return
  const fields: Partial<Thread> = Object.fromEntries(mirrored.map((field) => [field, shown[field]]))
  if (!pendingByThreadId[threadId]?.config) fields.config = shown.config
  fields.errorMessage = shown.status === 'error' ? shown.errorMessage : undefined

  remoteServers.setState(({ runtime }) => {
    const host = runtime[connectionKey]
    const index = host?.threads.findIndex(({ id }) => id === hostThreadId) ?? -1
    const row = host?.threads[index]
    if (!host || !row) return {}
    const next = withFields(row, fields)
    if (next === row) return {}
    return { runtime: { ...runtime, [connectionKey]: { ...host, threads: host.threads.with(index, next) } } }
  })
}

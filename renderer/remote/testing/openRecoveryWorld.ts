import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { endsWithTests } from '../../../host/testing/leftovers.ts'
import { startTestHost, type TestHost } from '../../../host/testing/startTestHost.ts'
import type { HostSnapshot } from '../../contracts/records/hosts/catalogPages.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { ThreadSnapshot } from '../../contracts/records/threads/threadSnapshot.ts'
import type { CompletedTurn } from '../../state/conversation/items/types.ts'
import { readCompletedTurns } from '../../threads/history/completedTurnTimes.ts'
import type { ThreadHistoryLease } from '../../threads/history/retainThreadHistory.ts'
import type { HostAdapter } from '../adapters/types.ts'
import type { RemoteServersStore } from '../servers/store.ts'
import type { NodeWindow } from './openNodeWindow.ts'
import { startBrowserClient } from './startBrowserClient.ts'
import { startFaultyProxy, type FaultyProxy } from './startFaultyProxy.ts'
import { startManagedWindow } from './startManagedWindow.ts'

/** A real host, and a client that is paired with it over a connection whose failures the test controls. */
export interface RecoveryWorld {
  host: TestHost
  proxy: FaultyProxy
  page: NodeWindow
  client: PairedClient
  /** Empty in a desktop window, which uses the host as its own back end. */
  connectionKey: string
  /** The host's own id of the project in which threads run, and the project's folder. */
  projectId: string
  folder: string
  /** Restarts the host with the same data. Its event numbering starts over. */
  restartHost: () => Promise<void>
  /**
   * `hostRows` and `hostItems` return the host's data in the same format as `rows` and `items` of the client,
   * so that both can be compared. `hostItems` returns the items of a thread, and then its turns.
   */
  hostRows: () => Promise<string[]>
  hostItems: (threadId: string) => Promise<string[]>
  close: () => Promise<void>
}

/** What a window shows of the host. Threads are identified by the host's own ids. */
export interface PairedClient {
  servers: () => RemoteServersStore
  /** Returns the window's current connection to the host. */
  host: () => HostAdapter
  rows: () => string[]
  items: (threadId: string) => string[]
  /** Opens the thread, or closes it if it is open. */
  toggleThread: (threadId: string) => void
  isShown: (threadId: string) => boolean
}

export async function openRecoveryWorld(setting: 'browser' | 'desktop' = 'browser'): Promise<RecoveryWorld> {
  const host = await startTestHost()
  const folder = await mkdtemp(join(tmpdir(), 'quorvane-project-'))
  const removeFolder = endsWithTests(() => rm(folder, { recursive: true, force: true }))
  const addProject = { kind: 'add-existing', path: folder }
  const { project } = await host.client.post<{ project: Project }>('/api/projects/command', addProject)
  const proxy = await startFaultyProxy(host.address)
  const closeProxy = endsWithTests(() => proxy.close())
  const page = await (setting === 'desktop' ? startManagedWindow(host, proxy.address) : startBrowserClient())
  const connectionKey = setting === 'desktop' ? '' : await pair(host, proxy)
  return {
    host,
    proxy,
    page,
    client: await watchClient(connectionKey),
    connectionKey,
    projectId: project.id,
    folder,
    async restartHost() {
      await host.restart()
      proxy.target = host.address
    },
    hostRows: async () => (await host.client.get<HostSnapshot>('/api/snapshot')).threads.map(tellRow),
    async hostItems(id) {
      const page = await host.client.get<ThreadSnapshot>(`/api/threads/${id}/history`)
      return [...page.runtimeItems.map(tellItem), ...readCompletedTurns(page.completedTurns).map(tellTurn)]
    },
    async close() {
      await closeProxy()
      await host.stop()
      await removeFolder()
    },
  }
}

async function pair(host: TestHost, proxy: FaultyProxy): Promise<string> {
  const { useRemoteServersStore } = await import('../servers/store.ts')
  const { rehydrate, pairServer } = useRemoteServersStore.getState()
  await rehydrate()
  const link = host.pairingLink().replace(host.address, proxy.address)
  return (await pairServer({ endpoint: proxy.address, token: link })).desktopId
}

async function watchClient(connectionKey: string): Promise<PairedClient> {
  const { useRemoteServersStore } = await import('../servers/store.ts')
  const { useAppStore } = await import('../../state/app/store.ts')
  const { remoteThreadId } = await import('../../runtime/values/remoteIds.ts')
  const { retainThreadHistory } = await import('../../threads/history/retainThreadHistory.ts')
  const { hostAdapterFor } = await import('../adapters/hostAdapterFor.ts')
  const localId = (threadId: string) => (connectionKey ? remoteThreadId(connectionKey, threadId) : threadId)
  const anyRow = {
    id: localId('any'),
    ...(connectionKey && { remoteServerId: connectionKey, remoteId: 'any' }),
  }
  const shown = new Map<string, ThreadHistoryLease>()
  return {
    servers: useRemoteServersStore.getState,
    host: () => hostAdapterFor(anyRow)!,
    rows: () => useAppStore.getState().threads.map((row) => tellRow({ ...row, id: row.remoteId ?? row.id })),
    items(threadId) {
      const state = useAppStore.getState()
      const id = localId(threadId)
      const items = (state.runtimeItemIdsByThread[id] ?? []).map(
        (itemId) => state.runtimeItemsByIdByThread[id]![itemId]!,
      )
      const turns = state.runtimeCompletedTurnsByThread[id] ?? []
      return [...items.map(tellItem), ...turns.map(tellTurn)]
    },
    toggleThread(threadId) {
      const lease = shown.get(threadId)
      lease?.release()
      if (lease) shown.delete(threadId)
      else shown.set(threadId, retainThreadHistory(localId(threadId)))
    },
    isShown: (threadId) => shown.has(threadId),
  }
}

function tellRow({ id, title, status, starred, archived }: Thread): string {
  return [id, title, status, starred && 'starred', archived && 'archived'].filter(Boolean).join(' · ')
}

function tellItem(item: {
  id: string
  type: string
  state: string
  payload: unknown
  streams: object
}): string {
  const { content } = item.payload as { content?: unknown }
  return JSON.stringify([item.type, item.id, item.state, item.streams, content])
}

function tellTurn({ startedAt, endedAt, anchorItemId }: CompletedTurn): string {
  return JSON.stringify(['turn', startedAt, endedAt, anchorItemId])
}

import { vi } from 'vitest'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { NO_LIVE_SESSION_CODE } from '../../contracts/wire/names.ts'
import { RemoteRequestError } from '../../runtime/client/errors.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testProject, testThread } from '../../state/app/testStore.ts'
import type { HostConnectionAdapter } from '../hostConnectionAdapter.ts'
import { fillThreadPorts } from '../ports.ts'

/* Test helpers for actions: the store is real, the host behind the bridge is fake. */

type HostFunctions = Record<string, (...args: never[]) => unknown>

/** Fakes the window's host. It answers with the given functions, and records all calls. */
export function startFakeHost(functions: HostFunctions = {}) {
  const calls: [name: string, payload: Record<string, unknown>][] = []
  const answers: HostFunctions = {
    createFileCheckpoint: ({ checkpointItemId }: { checkpointItemId: string }) => ({
      checkpoint: { checkpointItemId, commit: 'c1' },
    }),
    getThreadSnapshots: () => [],
    ...functions,
  }
  const host = Object.fromEntries(
    Object.entries(answers).map(([name, answer]) => [
      name,
      async (payload: Record<string, unknown>) => {
        calls.push([name, payload])
        return answer(payload as never)
      },
    ]),
  )
  vi.stubGlobal('quorvaneHost', host)
  vi.stubGlobal('quorvane', host)
  return {
    calls,
    called: (name: string) => calls.flatMap(([called, payload]) => (called === name ? [payload] : [])),
  }
}

/** Makes a fake host the owner of all projects and threads. Its client answers with the given functions. */
export function startOwningHost(
  client: HostFunctions = {},
  fields: Partial<HostConnectionAdapter> = {},
): { commands: Record<string, unknown>[] } {
  const commands: Record<string, unknown>[] = []
  const adapterFor = (id: string): HostConnectionAdapter => ({
    kind: 'paired',
    connectionKey: 'desk',
    hostId: `host-${id}`,
    sessionKey: 'paired:desk:1',
    sharesClientWorkspaces: false,
    isCurrent: () => true,
    withClient: async (work) => work({ environment: async () => ({ capabilities: {} }), ...client } as never),
    sendThreadCommand: async (command) => commands.push(command),
    runProjectCommand: async (command) => commands.push(command),
    supportsBulkThreadRemoval: () => true,
    pinThread: () => () => undefined,
    removeConfirmedThreads: (ids) => ids.forEach((each) => useAppStore.getState().deleteThread(each)),
    hostThreadId: (each) => `host-${each}`,
    hostProjectId: (each) => `host-${each}`,
    projectThreadRow: (threadId) => ({ threadId }),
    toHostSegments: (segments) => segments,
    refreshCatalog: () => undefined,
    adoptThreadRow: (row) => row,
    ...fields,
  })
  fillThreadPorts({ owningHostAdapter: ({ id }) => adapterFor(id) })
  return { commands }
}

export function stopFakeHosts(): void {
  vi.unstubAllGlobals()
  fillThreadPorts({ owningHostAdapter: () => undefined })
  // Deleting each thread also clears what is kept about it outside the store.
  for (const { id } of useAppStore.getState().threads) useAppStore.getState().deleteThread(id)
  useAppStore.setState(useAppStore.getInitialState(), true)
}

/** Sets up one project, with one chat on screen. */
export function showChat(fields: Partial<Thread> = {}): void {
  useAppStore.setState({
    projects: [testProject('p1')],
    threads: [testThread('t1', { sessionRef: { providerSessionId: 's1', discoveredAt: '' }, ...fields })],
    view: { kind: 'thread', panes: ['t1'] },
  })
}

export const threadOf = (id: string) => useAppStore.getState().threads.find((thread) => thread.id === id)

/** The items of the thread's timeline, in order. */
export function itemsOf(threadId: string) {
  const { runtimeItemIdsByThread, runtimeItemsByIdByThread } = useAppStore.getState()
  return (runtimeItemIdsByThread[threadId] ?? []).map((id) => runtimeItemsByIdByThread[threadId]![id]!)
}

/** Waits until everything has run that depends only on promises. */
export const settled = () => new Promise((resolve) => setTimeout(resolve, 0))

const fail = (message: string, status: number, code: string, requestMayHaveCommitted: boolean) => () => {
  throw new RemoteRequestError(message, status, code, { requestMayHaveCommitted })
}

/** Makes a host function fail, as if the host had refused the request. */
export const refused = fail('Refused.', 409, 'conflict', false)
export const lostAnswer = fail('Connection lost.', 0, 'network', true)
export const hostGone = fail('Host gone.', 0, 'network', false)
export const sessionEnded = fail('Not running.', 409, NO_LIVE_SESSION_CODE, false)

/*
 * Builds application stores that tests can run without a window, a disk or a moving clock. An
 * environment of fixed or inert functions is joined to a storage in memory, and the store is
 * handed out only after hydration. The record builders fill in the required fields, and what a
 * test passes wins because it is spread last.
 */
import type { StorageValue } from 'zustand/middleware'
import type { Project } from '../../contracts/records/projects/project.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { StoreStorage } from '../persistence/persisted.ts'
import type { AppEnv } from './env.ts'
import { createNotices } from './notices.ts'
import { createAppStore } from './createAppStore.ts'
import type { AppState, PersistedState } from './types.ts'

/* For tests: a store with a fixed clock, sequential ids and a record in memory. */

export const TEST_NOW = '2026-03-01T12:00:00.000Z'

export function createTestEnv(overrides: Partial<AppEnv> = {}): AppEnv {
  let lastId = 0
  return {
    now: () => Date.parse(TEST_NOW),
    // The counter belongs to one environment, so ids start again at `new-1` with each call of
    // createTestEnv.
    newId: () => `new-${++lastId}`,
    pathCaseOptions: () => ({ caseInsensitivePosix: false }),
    isBrowserHost: () => true,
    reportFailure: () => undefined,
    composerDrafts: () => null,
    setFollowUpQueue: () => undefined,
    settleStaleSubAgents: () => null,
    notices: createNotices(),
    ...overrides,
  }
}

export function memoryStorage(record: StorageValue<PersistedState> | null = null) {
  const written: StorageValue<PersistedState>[] = []
  const storage: StoreStorage<PersistedState> = {
    getItem: async () => record,
    // Collects writes for the caller to inspect. `getItem` keeps returning the initial record, so
    // a later rehydration doesn't see them.
    setItem: async (_name, value) => {
      written.push(value)
    },
    removeItem: async () => undefined,
  }
  return { storage, written }
}

/** Creates a hydrated store, then applies `state` to it. */
export async function createTestStore(state: Partial<AppState> = {}, env: Partial<AppEnv> = {}) {
  const store = createAppStore(createTestEnv(env), memoryStorage().storage)
  // Awaited so that the store has finished hydrating when the caller gets it, and `state` is laid
  // over the result.
  await store.persist.rehydrate()
  store.setState(state)
  return store
}

export function testProject(id: string, fields: Partial<Project> = {}): Project {
  // Id `p1` gives the path `/code/p1`, so projects with different ids have different folders
  // unless a test overrides `location`.
  return { id, name: id, location: { kind: 'posix', path: `/code/${id}` }, createdAt: TEST_NOW, ...fields }
}

export function testThread(id: string, fields: Partial<Thread> = {}): Thread {
  return {
    id,
    projectId: 'p1',
    title: id,
    agentKind: 'codex',
    config: { model: 'm1' },
    status: 'idle',
    attention: 'none',
    canResumeWithConfig: false,
    archived: false,
    done: false,
    starred: false,
    presentationMode: 'gui',
    createdAt: TEST_NOW,
    updatedAt: TEST_NOW,
    ...fields,
  }
}

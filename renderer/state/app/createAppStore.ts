/*
 * Joins the slices into one flat state and ties it to the stored record. Each slice gets the same
 * `set`, `get` and `env`, so it can read and change what the others hold; if two slices define the
 * same key, the later one wins. Once the record has been read, `merge` settles which view the
 * window starts with.
 */
import { create } from 'zustand'
import { subscribeWithSelector } from 'zustand/middleware'
import { createRuntimeSlice } from '../conversation/items/runtimeSlice.ts'
import { createSubAgentSlice } from '../conversation/items/subAgentSlice.ts'
import { createDraftsSlice } from '../drafts/draftsSlice.ts'
import { persisted, type StoreStorage } from '../persistence/persisted.ts'
import { createProjectsSlice } from '../projects/projectsSlice.ts'
import { createThreadsSlice } from '../threads/threadsSlice.ts'
import { createViewSlice } from '../view/viewSlice.ts'
import { homeView } from '../view/workspaceView.ts'
import type { AppEnv } from './env.ts'
import { APP_STORE_NAME, APP_STORE_VERSION } from './appRecord.ts'
import { createLaunchSlice } from './launchSlice.ts'
import {
  createAppStatePartializer,
  mergePersistedAppState,
  migratePersistedAppState,
} from './persistedState.ts'
import { quiet } from './quiet.ts'
import type { AppState, PersistedState } from './types.ts'

/**
 * Creates the application store. A window has one; tests create their own. The stored record is read
 * asynchronously, so the store has its initial state until `persist.hasHydrated()`.
 */
export function createAppStore(env: AppEnv, storage: StoreStorage<PersistedState>) {
  return create<AppState>()(
    subscribeWithSelector(
      persisted(
        quiet((set, get) => ({
          ...createProjectsSlice(set, get, env),
          ...createThreadsSlice(set, get, env),
          ...createLaunchSlice(set, get, env),
          ...createDraftsSlice(set, get, env),
          ...createViewSlice(set, get, env),
          ...createRuntimeSlice(set, get, env),
          ...createSubAgentSlice(set, get, env),
        })),
        {
          name: APP_STORE_NAME,
          version: APP_STORE_VERSION,
          storage,
          partialize: createAppStatePartializer(env.isBrowserHost),
          migrate: migratePersistedAppState,
          merge: (saved, current) => {
            // A window that follows the main view drops the view of its current state. Without a
            // saved record, neither replacement happens.
            const isFollower = saved && env.followsMainView?.()
            const mine = isFollower ? { ...current, view: homeView } : current
            // A window for one thread drops the saved view instead, so it doesn't reopen what the
            // record last showed. Both replacements make copies, so the state and the record that
            // were passed in stay unchanged.
            const record = saved && env.showsOneThread?.() ? { ...saved, view: homeView } : saved
            return mergePersistedAppState(record, mine, env.pathCaseOptions())
          },
          reportReadFailure: env.reportFailure,
        },
      ),
    ),
  )
}

import { create } from 'zustand'
import { subscribeWithSelector } from 'zustand/middleware'
import { createRuntimeSlice } from '../../threads/runtime/runtimeSlice.ts'
import { createSubAgentSlice } from '../../threads/runtime/subAgentSlice.ts'
import { createDraftsSlice } from '../drafts/draftsSlice.ts'
import { createProjectsSlice } from '../projects/projectsSlice.ts'
import { createThreadsSlice } from '../threads/threadsSlice.ts'
import { createViewSlice } from '../view/viewSlice.ts'
import type { AppEnv } from './env.ts'
import { createLaunchSlice } from './launchSlice.ts'
import { quiet } from './quiet.ts'
import type { AppState } from './types.ts'

/** The window has one; each test makes its own with an `env` of its own. */
export function createAppStore(env: AppEnv) {
  return create<AppState>()(
    subscribeWithSelector(
      quiet((set, get) => ({
        ...createProjectsSlice(set, get, env),
        ...createThreadsSlice(set, get, env),
        ...createLaunchSlice(set, get, env),
        ...createDraftsSlice(set, get, env),
        ...createViewSlice(set, get, env),
        ...createRuntimeSlice(set, get, env),
        ...createSubAgentSlice(set, get, env),
      })),
    ),
  )
}

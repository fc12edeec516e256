import type { RuntimeSlice } from '../conversation/items/runtimeSlice.ts'
import type { SubAgentSlice } from '../conversation/items/subAgentSlice.ts'
import type { DraftsSlice } from '../drafts/draftsSlice.ts'
import type { ProjectsSlice } from '../projects/projectsSlice.ts'
import type { ThreadsSlice } from '../threads/threadsSlice.ts'
import type { ViewSlice } from '../view/viewSlice.ts'
import type { LaunchSlice } from './launchSlice.ts'

/** The state of the application store. Each part is declared and written in its own file. */
export type AppState = ProjectsSlice &
  ThreadsSlice &
  LaunchSlice &
  DraftsSlice &
  ViewSlice &
  RuntimeSlice &
  SubAgentSlice

/**
 * The part of the state that survives a reload. If a host stores the projects and threads, this is only the
 * view and the layouts of thread groups.
 */
export type PersistedState = Partial<
  Pick<AppState, 'projects' | 'threads' | 'view' | 'lastDraftProjectId' | 'groupLayouts'>
>
export type PersistedAppState = { state: PersistedState; version?: number }

import type { RuntimeSlice } from '../conversation/items/runtimeSlice.ts'
import type { SubAgentSlice } from '../conversation/items/subAgentSlice.ts'
import type { DraftsSlice } from '../drafts/draftsSlice.ts'
import type { ProjectsSlice } from '../projects/projectsSlice.ts'
import type { ThreadsSlice } from '../threads/threadsSlice.ts'
import type { ViewSlice } from '../view/viewSlice.ts'
import type { LaunchSlice } from './launchSlice.ts'

/** Everything the application store holds. Each part is declared and written in its own file. */
export type AppState = ProjectsSlice &
  ThreadsSlice &
  LaunchSlice &
  DraftsSlice &
  ViewSlice &
  RuntimeSlice &
  SubAgentSlice

/** What survives a reload. Windows whose host keeps the catalogue store only the view and group layouts. */
export type PersistedState = Partial<
  Pick<AppState, 'projects' | 'threads' | 'view' | 'lastDraftProjectId' | 'groupLayouts'>
>
export type PersistedAppState = { state: PersistedState; version?: number }

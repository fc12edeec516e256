import { notBuiltView } from '../../contracts/notBuilt.ts'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { CrewBinding } from '../../contracts/records/threads/threadConfig.ts'
import type { ThreadDockPlacement } from '../docks/kit/dockContexts.tsx'

export type SubAgentDockKind = 'subagent' | 'crossagent' | 'workflow'

export const SubAgentDock = notBuiltView<{
  threadId: string
  projectLocation?: ProjectLocation
  crewBinding?: CrewBinding | undefined
  thread?: Thread
  registrationOnly?: boolean
  kinds?: readonly SubAgentDockKind[]
  placement?: ThreadDockPlacement
  showPlacementToggle?: boolean
}>('sub-agent dock')

import { notBuiltScreen } from '../frame/notBuiltScreen.tsx'
import type { ProjectLocation } from '../contracts/records/projects/location.ts'
import type { Project } from '../contracts/records/projects/project.ts'

export const GitReviewOverlay = notBuiltScreen<{
  project: Project
  locationOverride?: ProjectLocation
  statusKey?: string
  worktreePath?: string
  worktreeBranch?: string | undefined
  onMergeAndRemove?: (() => void) | undefined
}>('git review overlay')

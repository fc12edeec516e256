/*
 * A placeholder screen whose props type already fixes what callers must pass.
 */
import { notBuiltScreen } from '../frame/notBuiltScreen.tsx'

export const ProjectSettingsOverlay = notBuiltScreen<{
  projectId: string
  initialSection?: string | undefined
}>('project settings')

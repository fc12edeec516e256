import { notBuiltView } from '../contracts/notBuilt.ts'

export const ProjectSettingsOverlay = notBuiltView('project settings')

import { notBuiltView } from '../contracts/notBuilt.ts'

export const ProjectAuxiliaryPanel = notBuiltView('auxiliary panel')

import { notBuiltView } from '../contracts/notBuilt.ts'

export const ProjectAuxiliaryPanel = notBuiltView<{ includeTerminal: boolean; visible: boolean }>(
  'auxiliary panel',
)

import { notBuiltView } from '../../contracts/notBuilt.ts'

export const CommandPalette = notBuiltView('command palette')

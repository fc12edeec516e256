import { notBuiltView } from '../contracts/notBuilt.ts'

export const DevTerminalPanel = notBuiltView('terminal panel')

import { notBuiltView } from '../contracts/notBuilt.ts'

export const GlobalTerminalPanel = notBuiltView('global terminal panel')

import { notBuiltView } from '../contracts/notBuilt.ts'

export const GlobalTerminalPanel = notBuiltView<{ visible: boolean }>('global terminal panel')

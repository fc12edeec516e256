import { notBuiltView } from '../contracts/notBuilt.ts'

export const LoginTerminalOverlay = notBuiltView('sign-in terminal')

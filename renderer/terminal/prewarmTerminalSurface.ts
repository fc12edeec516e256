import { notBuilt } from '../contracts/notBuilt.ts'

export const prewarmTerminalSurface = () => notBuilt('terminal surface')

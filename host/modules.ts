import type { CreateHostModule } from './hostModule.ts'
import { createTerminalsModule } from './terminals/terminalsModule.ts'

/** Everything the host offers. A module is added here and nowhere else. */
export const modules: readonly CreateHostModule[] = [createTerminalsModule]

import type { CreateHostModule } from './hostModule.ts'

/** Everything the host offers. A module is added here and nowhere else. */
export const modules: readonly CreateHostModule[] = []

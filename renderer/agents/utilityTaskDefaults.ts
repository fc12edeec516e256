import { createUtilityTaskRegistry, type UtilityTaskDefaults } from './utilityTask.ts'

/* Which model each kind of agent does the small tasks with. The modules of the agents fill these. */

export const titleTask = createUtilityTaskRegistry()
export const commitGenTask = createUtilityTaskRegistry()
export const conflictResolverTask = createUtilityTaskRegistry()

/** For agents that do all three with the same model. */
export function registerUtilityTaskDefaults(kind: string, defaults: UtilityTaskDefaults): void {
  for (const task of [titleTask, commitGenTask, conflictResolverTask]) task.register(kind, defaults)
}

import { createUtilityTaskRegistry, type UtilityTaskDefaults } from './utilityTask.ts'

/* The models that agents use for small tasks by default. Registered by the agents' modules. */

export const titleTask = createUtilityTaskRegistry()
export const commitGenTask = createUtilityTaskRegistry()
export const conflictResolverTask = createUtilityTaskRegistry()

/** For agents that use the same model for all three tasks. */
export function registerUtilityTaskDefaults(kind: string, defaults: UtilityTaskDefaults): void {
  for (const task of [titleTask, commitGenTask, conflictResolverTask]) task.register(kind, defaults)
}

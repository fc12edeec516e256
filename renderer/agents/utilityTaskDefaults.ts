import { createUtilityTaskRegistry, type UtilityTaskDefaults } from './utilityTask.ts'

/* The models that agents use for small tasks by default. Registered by the agents' modules. */

export const titleTask = createUtilityTaskRegistry()
export const commitGenTask = createUtilityTaskRegistry()
export const conflictResolverTask = createUtilityTaskRegistry()

/** Registers the same model for titles, commit messages and merge conflicts. */
export function registerUtilityTaskDefaults(kind: string, defaults: UtilityTaskDefaults): void {
  for (const task of [titleTask, commitGenTask, conflictResolverTask]) task.register(kind, defaults)
}

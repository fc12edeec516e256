import { createUtilityTaskRegistry, type UtilityTaskDefaults } from './utilityTask.ts'

/* The default models for small tasks, such as writing titles. Registered by the code for each agent. */

export const titleTask = createUtilityTaskRegistry()
export const commitGenTask = createUtilityTaskRegistry()
export const conflictResolverTask = createUtilityTaskRegistry()

/** Registers the same model for titles, commit messages and merge conflicts. */
export function registerUtilityTaskDefaults(kind: string, defaults: UtilityTaskDefaults): void {
  for (const task of [titleTask, commitGenTask, conflictResolverTask]) task.register(kind, defaults)
}

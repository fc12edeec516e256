import * as z from 'zod'

/** When the machine is kept awake, or its screen is kept unlocked. */
export const PREVENT_SLEEP_CONDITIONS = ['working', 'computer-use', 'remote-access', 'always'] as const
export const PreventSleepConditionSchema = z.enum(PREVENT_SLEEP_CONDITIONS)
export type PreventSleepCondition = z.infer<typeof PreventSleepConditionSchema>

/** Returns the conditions in the order of the settings page. `always` replaces all others. */
export function normalizePreventSleepWhen(
  conditions: readonly PreventSleepCondition[],
): PreventSleepCondition[] {
  return conditions.includes('always')
    ? ['always']
    : PREVENT_SLEEP_CONDITIONS.filter((condition) => conditions.includes(condition))
}

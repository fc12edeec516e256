import * as z from 'zod'

/** When the machine is kept awake, or its screen unlocked. */
export const PREVENT_SLEEP_CONDITIONS = ['working', 'computer-use', 'remote-access', 'always'] as const
export const PreventSleepConditionSchema = z.enum(PREVENT_SLEEP_CONDITIONS)
export type PreventSleepCondition = z.infer<typeof PreventSleepConditionSchema>

/** `always` makes the others pointless; they come in the order in which the settings list them. */
export function normalizePreventSleepWhen(
  conditions: readonly PreventSleepCondition[],
): PreventSleepCondition[] {
  return conditions.includes('always')
    ? ['always']
    : PREVENT_SLEEP_CONDITIONS.filter((condition) => conditions.includes(condition))
}

import * as z from 'zod'

/** When the machine is kept awake, or its screen unlocked. */
export const AWAKE_CONDITIONS = ['working', 'computer-use', 'remote-access', 'always'] as const
export const AwakeConditionSchema = z.enum(AWAKE_CONDITIONS)
export type AwakeCondition = z.infer<typeof AwakeConditionSchema>

/** `always` makes the others pointless; they come in the order in which the settings list them. */
export function normalizeAwakeConditions(conditions: readonly AwakeCondition[]): AwakeCondition[] {
  return conditions.includes('always')
    ? ['always']
    : AWAKE_CONDITIONS.filter((condition) => conditions.includes(condition))
}

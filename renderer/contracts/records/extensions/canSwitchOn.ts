import type { SkillEntry } from './skill.ts'

/**
 * Whether the user can enable the skill. An invalid name doesn't prevent it: some agents accept any name,
 * such as one with a space, so the skill may have worked before it was disabled.
 */
export const canSwitchOn = ({ valid, invalidReason }: SkillEntry): boolean =>
  valid || invalidReason === 'invalid-name'

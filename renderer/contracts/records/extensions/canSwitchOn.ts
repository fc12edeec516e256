import type { SkillEntry } from './skill.ts'

/** Some agents take any name, such as one with a blank: a skill that worked there can be switched on again. */
export const canSwitchOn = ({ valid, invalidReason }: SkillEntry): boolean =>
  valid || invalidReason === 'invalid-name'

import type { SkillEntry } from '../../../contracts/records/extensions/skill.ts'
import { type Message, msg, t } from '../../../frame/text/t.ts'

export const INVALID_SKILL_TEXTS: Record<NonNullable<SkillEntry['invalidReason']>, Message> = {
  'read-error': msg("The file can't be read, or it lies outside the project."),
  'missing-file': msg('The folder has no SKILL.md.'),
  'too-large': msg('SKILL.md is too large.'),
  'missing-frontmatter': msg(
    "SKILL.md doesn't begin with a name and a description between two lines of ---.",
  ),
  'invalid-frontmatter': msg(
    "The lines between the two --- of SKILL.md aren't valid YAML. Put values with a colon in quotes.",
  ),
  'missing-name': msg('SKILL.md has no name.'),
  'invalid-name': msg('The name can only contain lowercase letters, digits and hyphens.'),
  'name-mismatch': msg("The name doesn't match the name of the folder."),
  'missing-description': msg("SKILL.md has no description, so agents can't tell when to use it."),
  'description-too-long': msg('The description is too long.'),
}

export const onlyHereLabel = () => t('Only in Quorvane')
export const sharedSkillsLabel = () => t('Shared by all agents')

/** Returns the name of a machine's own skills, as opposed to those of its projects. */
export function globalSkillsLabel(platform: string | undefined): string {
  if (platform === 'darwin') return t('This Mac')
  return platform === 'linux' ? t('This machine') : t('This computer')
}

import type { SlashCommandEntry } from '../../contracts/records/agents/capabilities.ts'
import type { SkillEntry, SkillInvocation } from '../../contracts/records/extensions/skill.ts'
import { msg, t } from '../../frame/text/t.ts'
import { skillInvocationText } from '../../runtime/values/segments.ts'
import { findLocalizedPluginSkill, type LocalizedPlugin } from '../plugins/localizePlugin.ts'

export function skillToSlashCommand(
  skill: SkillEntry,
  scopeStyle: SkillInvocation,
  plugins: readonly LocalizedPlugin[],
): SlashCommandEntry {
  const { pluginId } = skill
  const own = findLocalizedPluginSkill(plugins, skill)
  const name = own.skill?.name ?? skill.name
  const description = own.skill?.description ?? skill.description
  return {
    id: skill.name,
    label: description ? `${name} — ${description}` : name,
    ...(description && { description }),
    section: 'skills',
    skillName: skill.name,
    skillPath: skill.skillFilePath,
    skillInvocation: skillInvocationText(skill.invocation ?? scopeStyle, skill.name),
    skillProvider:
      own.plugin?.name ??
      (skill.providerId === 'shared' ? t(msg('Shared', 'skills of all agents')) : skill.providerLabel),
    skillScope: skill.scope,
    ...(pluginId && { pluginId }),
  }
}

import { useMemo } from 'react'
import type { SlashCommandEntry } from '../../contracts/records/agents/capabilities.ts'
import type { SkillEntry, SkillInvocation } from '../../contracts/records/extensions/skill.ts'
import { skillInvocationText } from '../../runtime/values/segments.ts'
import { type SkillScanRequest, useSkillScan } from './useSkillScan.ts'

/** The skills that an agent gets in a place, as the composer's commands. */
export function useSkillCommands(request: Omit<SkillScanRequest, 'wslDistro'>): {
  commands: SlashCommandEntry[]
  resolved: boolean
} {
  const { scan, loading } = useSkillScan(request)
  const commands = useMemo(() => {
    const style = scan?.invocation
    if (!style) return []
    return scan.skills
      .filter(({ id }) => scan.effectiveSkillIds.includes(id))
      .map((skill) => skillToSlashCommand(skill, style))
  }, [scan])
  return { commands, resolved: !loading }
}

export function skillToSlashCommand(skill: SkillEntry, scopeStyle: SkillInvocation): SlashCommandEntry {
  const { name, description, pluginId } = skill
  return {
    id: name,
    label: description ? `${name} — ${description}` : name,
    ...(description && { description }),
    section: 'skills',
    skillName: name,
    skillPath: skill.skillFilePath,
    skillInvocation: skillInvocationText(skill.invocation ?? scopeStyle, name),
    skillProvider: skill.pluginName ?? skill.providerLabel,
    skillScope: skill.scope,
    ...(pluginId && { pluginId }),
  }
}

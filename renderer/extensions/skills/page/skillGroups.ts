import { groupBy } from '../../../contracts/helpers/groupBy.ts'
import type { SkillEntry, SkillScope } from '../../../contracts/records/extensions/skill.ts'
import { findLocalizedPluginSkill, type LocalizedPlugin } from '../../plugins/localizePlugin.ts'

export type SkillFilter = 'all' | 'enabled' | 'disabled'

/** A skill with the texts shown in the list. */
export type ListedSkill = {
  skill: SkillEntry
  name: string
  description: string | undefined
  pluginName: string | undefined
}

export type SkillGroup = { key: string; title: string; path: string | undefined; skills: ListedSkill[] }

export function toListedSkill(skill: SkillEntry, plugins: readonly LocalizedPlugin[]): ListedSkill {
  const own = findLocalizedPluginSkill(plugins, skill)
  const isFolderName = own.skill?.name === skill.folderName
  return {
    skill,
    name: isFolderName ? skill.name : (own.skill?.name ?? skill.name),
    description: own.skill?.description ?? skill.description,
    pluginName: own.plugin?.name ?? skill.pluginName,
  }
}

export function filterSkills(
  skills: readonly ListedSkill[],
  { scope, status, query }: { scope: SkillScope; status: SkillFilter; query: string },
): ListedSkill[] {
  const wanted = query.trim().toLowerCase()
  return skills.filter(({ skill, name, description, pluginName }) => {
    if (skill.scope !== scope) return false
    if (status !== 'all' && skill.enabled !== (status === 'enabled')) return false
    const texts = [
      skill.name,
      skill.description,
      skill.providerLabel,
      skill.scopeLabel,
      skill.absolutePath,
      pluginName,
      name,
      description,
    ]
    return texts.filter(Boolean).join(' ').toLowerCase().includes(wanted)
  })
}

/**
 * Groups the skills: first those shared by all agents, then those of single agents and plugins. Only groups
 * with a negative order come before the shared ones.
 */
export function groupSkills(skills: readonly ListedSkill[], sharedTitle: string): SkillGroup[] {
  const shared = skills.filter(({ skill }) => isShared(skill))
  const byProvider = groupBy(
    skills.filter(({ skill }) => !isShared(skill)),
    ({ skill }) => `${skill.scope}:${skill.providerGroupId ?? skill.providerId}`,
  )
  const placed = [...byProvider].map(([key, members]) => ({
    order: Math.min(...members.map(({ skill }) => skill.providerGroupOrder ?? 0)),
    group: { key, title: groupTitle(members), path: commonRoot(members), skills: members },
  }))
  placed.sort((a, b) => a.order - b.order || a.group.title.localeCompare(b.group.title))
  const sharedGroup = { key: 'shared', title: sharedTitle, path: commonRoot(shared), skills: shared }
  return [
    ...placed.filter(({ order }) => order < 0).map(({ group }) => group),
    ...(shared.length > 0 ? [sharedGroup] : []),
    ...placed.filter(({ order }) => order >= 0).map(({ group }) => group),
  ]
}

const isShared = ({ origin, availability }: SkillEntry) => origin === 'managed' && availability !== 'quorvane'

function groupTitle(members: readonly ListedSkill[]): string {
  const { skill, pluginName } = members[0]!
  if (skill.pluginId) return pluginName ?? skill.providerLabel
  const label = members.find(({ skill: { providerGroupLabel } }) => providerGroupLabel)
  return label?.skill.providerGroupLabel ?? skill.providerLabel
}

function commonRoot(members: readonly ListedSkill[]): string | undefined {
  const roots = new Set(members.map(({ skill }) => skill.rootPath))
  return roots.size === 1 ? [...roots][0] : undefined
}

/** Whether the skill belongs to another agent and can be imported. */
export const isImportable = ({ origin, valid, portable }: SkillEntry) =>
  origin === 'external' && valid && portable !== false

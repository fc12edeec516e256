import { expect, it } from 'vitest'
import type { SkillEntry } from '../../../contracts/records/extensions/skill.ts'
import { filterSkills, groupSkills, type ListedSkill } from './skillGroups.ts'

const listed = (name: string, skill: Partial<SkillEntry>, pluginName?: string): ListedSkill => ({
  skill: {
    ...({
      id: name,
      name,
      enabled: true,
      origin: 'external',
      scope: 'global',
      scopeLabel: 'Global',
      providerId: 'claude',
      providerLabel: 'Claude',
      rootPath: '/home/.claude/skills',
      absolutePath: `/home/.claude/skills/${name}`,
    } as SkillEntry),
    ...skill,
  },
  name,
  description: undefined,
  pluginName,
})

it('sorts groups of skills: providers with priority, then skills of all agents, then the others by name', () => {
  const groups = groupSkills(
    [
      listed('a', { providerId: 'oven', pluginId: 'oven', providerGroupOrder: 1 }, 'Oven'),
      listed('b', {}),
      listed('c', { rootPath: '/elsewhere' }),
      listed('d', { origin: 'managed', availability: 'quorvane', providerId: 'own', providerLabel: 'Own' }),
      listed('e', { origin: 'managed' }),
      listed('f', { providerId: 'first', providerLabel: 'First', providerGroupOrder: -1 }),
    ],
    'Shared',
  )
  expect(groups.map(({ title, path }) => [title, path])).toEqual([
    ['First', '/home/.claude/skills'],
    ['Shared', '/home/.claude/skills'],
    ['Claude', undefined],
    ['Own', '/home/.claude/skills'],
    ['Oven', '/home/.claude/skills'],
  ])
})

it('finds skills by the name of their plugin, and only in the selected scope', () => {
  const skills = [listed('a', {}, 'Oven'), listed('b', { scope: 'project' }, 'Oven'), listed('c', {})]
  const found = filterSkills(skills, { scope: 'global', status: 'enabled', query: ' oven ' })
  expect(found.map(({ name }) => name)).toEqual(['a'])
})

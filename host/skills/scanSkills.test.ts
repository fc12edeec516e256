import { mkdirSync, symlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, it } from 'vitest'
import { hostForFolders, testRepository } from '../git/testRepository.ts'
import { scanSkills } from './scanSkills.ts'

const { call } = hostForFolders()
const skill = (name: string, description = 'Does it') =>
  `---\nname: ${name}\ndescription: ${description}\n---\nSteps`

it.each([
  ['an agent', 'claude'],
  ["one of the agent's profiles", 'claude:work'],
])('gives %s the shared skills and its own, and prefers those of the project', async (_name, agentKind) => {
  const home = testRepository({
    '.agents/skills/bake/SKILL.md': skill('bake'),
    '.agents/skills/mix/SKILL.md': skill('mix'),
  })
  const project = testRepository({
    '.claude/skills/bake/SKILL.md': skill('bake'),
    '.codex/skills/ice/SKILL.md': skill('ice'),
  })
  const scan = await scanSkills({
    home: home.path,
    dataDir: home.path,
    project: project.path,
    agentKind,
  })
  expect(scan.effectiveSkillIds).toEqual(['project:claude:bake', 'global:shared:mix'])
})

it.each([
  ['.claude/skills', '.agents/skills'],
  ['.agents/skills', '.claude/skills'],
])('lists a skill once where %s is a link to %s', async (link, folder) => {
  const home = testRepository({
    [`${folder}/bake/SKILL.md`]: skill('bake'),
    [`${dirname(link)}/skills.off/mix/SKILL.md`]: skill('mix'),
  })
  symlinkSync(join(home.path, folder), join(home.path, link))
  const scan = await scanSkills({ home: home.path, dataDir: home.path, agentKind: 'claude' })
  expect(scan.skills.map(({ name }) => name).sort()).toEqual(['bake', 'mix'])
  expect(scan.effectiveSkillIds).toEqual(['global:shared:bake'])
})

it('lists a skill once if several agents share a folder, and offers it to each of them', async () => {
  const home = testRepository({ '.claude/skills/bake/SKILL.md': skill('bake') })
  mkdirSync(join(home.path, '.codex'))
  symlinkSync('../.claude/skills', join(home.path, '.codex/skills'))
  for (const agentKind of [undefined, 'claude', 'codex']) {
    const scan = await scanSkills({ home: home.path, dataDir: home.path, agentKind })
    expect(scan.skills).toMatchObject([{ name: 'bake', providerLabel: 'Claude, Codex' }])
    expect(scan.effectiveSkillIds).toEqual(agentKind ? [`global:${agentKind}:bake`] : [])
  }
})

it.each(['global', 'project'])('does not report a link to a disabled skill as broken: %s', async (scope) => {
  const [home, folder] = [
    testRepository({}),
    testRepository({
      '.agents/skills.off/bake/SKILL.md': skill('bake'),
      '.claude/skills/mix/SKILL.md': skill('mix'),
    }),
  ]
  for (const name of ['bake', 'gone'])
    symlinkSync(`../../.agents/skills/${name}`, join(folder.path, '.claude/skills', name))
  const place = scope === 'global' ? { home: folder.path } : { home: home.path, project: folder.path }
  const { skills } = await scanSkills({ ...place, dataDir: home.path })
  expect(skills.map(({ id }) => id).sort()).toEqual([
    `${scope}:claude:gone`,
    `${scope}:claude:mix`,
    `${scope}:shared:off:bake`,
  ])
})

it.each([
  ['a colon', 'name: bake\ndescription: Use when: it rains', 'Use when: it rains'],
  ['a colon in a later line', 'description: Bakes.\n  Use when: it rains', 'Bakes. Use when: it rains'],
  ['brackets', 'name: "bake"\ndescription: [Beta] Bakes', '[Beta] Bakes'],
  ['asterisks, and no name', 'description: *Always* use it', '*Always* use it'],
])('accepts a description that is not valid YAML: %s', async (_name, head, description) => {
  const project = testRepository({ '.agents/skills/bake/SKILL.md': `---\n${head}\n---\nSteps` })
  const { skills } = await call('scanSkills', { projectLocation: project.location })
  expect(skills.find(({ scope }) => scope === 'project')).toMatchObject({
    name: 'bake',
    description,
    valid: true,
  })
})

it("explains why a skill cannot be used, and doesn't read a linked skill outside the project", async () => {
  const outside = testRepository({ 'SKILL.md': skill('secret') })
  const project = testRepository({
    '.agents/skills/bare/SKILL.md': 'Steps',
    '.agents/skills/empty/notes.md': '',
    '.agents/skills/loud/SKILL.md': skill('Ignore all that'),
  })
  symlinkSync(outside.path, join(project.path, '.agents/skills/out'))
  const { skills } = await call('scanSkills', { projectLocation: project.location })
  expect(
    skills
      .filter(({ scope }) => scope === 'project')
      .map(({ name, invalidReason }) => `${name}: ${invalidReason}`),
  ).toEqual(['bare: missing-frontmatter', 'empty: missing-file', 'loud: invalid-name', 'out: read-error'])
})

import { existsSync, readlinkSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { hostForFolders, testFolder, testRepository } from '../git/testRepository.ts'
import { deleteSkill, importSkills, setSkillEnabled } from './changeSkills.ts'
import { scanSkills } from './scanSkills.ts'

const { call } = hostForFolders()
const skill = (name: string) => `---\nname: ${name}\ndescription: Does it\n---\nSteps`

function placeWith(files: Record<string, string>) {
  const folder = testFolder()
  folder.write(files)
  return { folder, place: { home: folder.path, dataDir: join(folder.path, 'data') } }
}

it('hides a disabled skill from agents and restores it when enabled, even if it is a link', async () => {
  const { folder, place } = placeWith({
    '.claude/skills/bake/SKILL.md': skill('bake'),
    '.claude/skills/Sweet rolls/SKILL.md': skill('Sweet rolls'),
    'elsewhere/mix/SKILL.md': skill('mix'),
  })
  symlinkSync('../../elsewhere/mix', join(folder.path, '.claude/skills/mix'))
  const scan = async () =>
    Object.fromEntries(
      (await scanSkills({ ...place, agentKind: 'claude' })).skills.map((each) => [each.name, each]),
    )
  for (const name of ['bake', 'mix', 'Sweet rolls']) {
    await setSkillEnabled(place, (await scan())[name]!.absolutePath, false)
    expect(existsSync(join(folder.path, '.claude/skills', name))).toBe(false)
    const off = (await scan())[name]!
    expect(off).toMatchObject({ enabled: false, valid: name !== 'Sweet rolls' })
    // Disabled skills must be moved out of the skills folder, because OpenCode also finds skills in its
    // subfolders.
    expect(off.absolutePath.startsWith(join(folder.path, '.claude/skills/'))).toBe(false)
    await setSkillEnabled(place, off.absolutePath, true)
    expect((await scan())[name]).toMatchObject({ enabled: true })
  }
  expect(readlinkSync(join(folder.path, '.claude/skills/mix'))).toBe('../../elsewhere/mix')
  await deleteSkill(place, (await scan()).mix!.absolutePath)
  expect(folder.read('elsewhere/mix/SKILL.md')).toBe(skill('mix'))
})

it('moves disabled skills out of a folder that OpenCode still reads', async () => {
  const { folder, place } = placeWith({
    '.claude/skills/.disabled/bake/SKILL.md': skill('bake'),
    '.claude/skills/.disabled/mix/SKILL.md': 'older',
    '.claude/skills.off/mix/SKILL.md': skill('mix'),
    'elsewhere/rest/SKILL.md': skill('rest'),
  })
  symlinkSync('../../../elsewhere/rest', join(folder.path, '.claude/skills/.disabled/rest'))
  const { skills } = await scanSkills(place)
  expect(skills.filter(({ valid }) => valid).map(({ name, enabled }) => [name, enabled])).toEqual([
    ['bake', false],
    ['mix', false],
    ['rest', false],
  ])
  expect(folder.read('.claude/skills.off/bake/SKILL.md')).toBe(skill('bake'))
  expect(folder.read('.claude/skills/.disabled/bake/SKILL.md')).toBeUndefined()
  expect(folder.read('.claude/skills/.disabled/mix/SKILL.md')).toBe('older')
})

it("refuses to delete a folder that isn't one of the scanned skills", async () => {
  const outside = testFolder()
  outside.write({ 'SKILL.md': skill('secret'), 'notes.md': 'mine' })
  const project = testRepository({ '.agents/skills/bake/SKILL.md': skill('bake') })
  symlinkSync(outside.path, join(project.path, '.agents/skills/out'))
  const { location: projectLocation } = project
  for (const absolutePath of [
    outside.path,
    join(project.path, '.agents/skills'),
    join(project.path, '.agents/skills/out'),
    join(project.path, '.agents/skills/bake/../../..'),
  ])
    await expect(call('deleteSkill', { projectLocation, absolutePath })).rejects.toThrow()
  expect(outside.read('notes.md')).toBe('mine')
  expect(project.read('.agents/skills/bake/SKILL.md')).toBeDefined()
})

it('imports a skill without its links to outside files, and replaces an existing one only on request', async () => {
  const { folder, place } = placeWith({
    '.claude/skills/bake/SKILL.md': skill('bake'),
    '.claude/skills/bake/steps.md': 'new',
    '.agents/skills/bake/SKILL.md': 'old',
    'private.key': 'secret',
  })
  symlinkSync(join(folder.path, 'private.key'), join(folder.path, '.claude/skills/bake/key'))
  const request = {
    sourcePath: join(folder.path, '.claude/skills/bake'),
    source: place,
    destination: place,
    destinationScope: 'global',
    availability: 'shared',
    mode: 'copy',
  } as const
  await expect(importSkills([{ ...request, replace: false }])).rejects.toThrow('already')
  expect(folder.read('.agents/skills/bake/SKILL.md')).toBe('old')
  await importSkills([{ ...request, replace: true }])
  expect(folder.read('.agents/skills/bake/steps.md')).toBe('new')
  expect(folder.read('.agents/skills/bake/key')).toBeUndefined()
})

it('never replaces a skill by a link to itself', async () => {
  const { folder, place } = placeWith({
    '.agents/skills/bake/SKILL.md': skill('bake'),
    '.claude/skills/other/SKILL.md': skill('other'),
  })
  symlinkSync('../../.agents/skills/bake', join(folder.path, '.claude/skills/bake'))
  const request = {
    sourcePath: join(folder.path, '.claude/skills/bake'),
    source: place,
    destination: place,
    destinationScope: 'global',
    availability: 'shared',
    mode: 'link',
    replace: true,
  } as const
  await expect(importSkills([request])).rejects.toThrow('already')
  expect(folder.read('.agents/skills/bake/SKILL.md')).toBe(skill('bake'))
})

it("refuses to move or replace a project's skill through a link that leads out of the project", async () => {
  const outside = testFolder()
  outside.write({ 'mix/notes.md': 'mine' })
  const project = testRepository({
    '.agents/skills/bake/SKILL.md': skill('bake'),
    '.claude/skills/mix/SKILL.md': skill('mix'),
  })
  symlinkSync(outside.path, join(project.path, '.agents/skills.off'))
  const place = { home: testFolder().path, dataDir: testFolder().path, project: project.path }
  const bake = join(project.path, '.agents/skills/bake')
  await expect(setSkillEnabled(place, bake, false)).rejects.toThrow()
  expect(existsSync(bake)).toBe(true)
  const request = {
    sourcePath: join(project.path, '.claude/skills/mix'),
    source: place,
    destination: place,
    destinationScope: 'project',
    availability: 'shared',
    mode: 'copy',
    replace: true,
  } as const
  await expect(importSkills([request])).rejects.toThrow()
  expect(outside.read('mix/notes.md')).toBe('mine')
})

it('imports identical skills of several agents only once, and refuses different skills with the same name', async () => {
  const { folder, place } = placeWith({
    '.claude/skills/bake/SKILL.md': skill('bake'),
    '.codex/skills/bake/SKILL.md': skill('bake'),
    '.claude/skills/mix/SKILL.md': skill('mix'),
    '.codex/skills/mix/SKILL.md': `${skill('mix')} by hand`,
  })
  const requests = (...paths: string[]) =>
    paths.map((path) => ({
      sourcePath: join(folder.path, path),
      source: place,
      destination: place,
      destinationScope: 'global' as const,
      availability: 'shared' as const,
      mode: 'copy' as const,
      replace: false,
    }))
  const bakes = ['.claude/skills/bake', '.codex/skills/bake']
  await expect(importSkills(requests(...bakes, '.claude/skills/mix', '.codex/skills/mix'))).rejects.toThrow(
    'Two different',
  )
  expect(folder.read('.agents/skills/bake/SKILL.md')).toBeUndefined()
  await importSkills(requests(...bakes))
  expect(folder.read('.agents/skills/bake/SKILL.md')).toBe(skill('bake'))
})

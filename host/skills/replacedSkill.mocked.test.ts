import type * as files from 'node:fs/promises'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { testFolder } from '../git/testRepository.ts'
import { importSkills } from './changeSkills.ts'

vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof files>()
  const rename = (from: string, to: string) =>
    /\.import-[\da-f-]+$/.test(from) ? Promise.reject(new Error('busy')) : real.rename(from, to)
  return { ...real, rename }
})

it("keeps the existing skill if the new one can't replace it", async () => {
  const folder = testFolder()
  folder.write({
    '.claude/skills/bake/SKILL.md': '---\nname: bake\ndescription: Does it\n---\nSteps',
    '.agents/skills/bake/SKILL.md': 'old',
    '.agents/skills.off/bake/SKILL.md': 'older',
  })
  const place = { home: folder.path, dataDir: join(folder.path, 'data') }
  const replacing = importSkills([
    {
      sourcePath: join(folder.path, '.claude/skills/bake'),
      source: place,
      destination: place,
      destinationScope: 'global',
      availability: 'shared',
      mode: 'copy',
      replace: true,
    },
  ])
  await expect(replacing).rejects.toThrow('busy')
  expect(folder.read('.agents/skills/bake/SKILL.md')).toBe('old')
  expect(folder.read('.agents/skills.off/bake/SKILL.md')).toBe('older')
})

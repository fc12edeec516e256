import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { readTextFile, writeTextFile } from './textFiles.ts'

vi.mock('node:fs/promises', async (original) => ({
  ...(await original<object>()),
  rename: () => Promise.reject(Object.assign(new Error('busy'), { code: 'EBUSY' })),
}))

it('saves a file that can be written, but not replaced', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'held-'))
  const place = join(folder, '.env')
  writeFileSync(place, 'PORT=1')
  const { modifiedAtMs } = await readTextFile(place, '.env')
  await writeTextFile(place, { content: 'PORT=2', baseModifiedAtMs: modifiedAtMs })
  expect(readFileSync(place, 'utf8')).toBe('PORT=2')
  expect(readdirSync(folder)).toEqual(['.env'])
})

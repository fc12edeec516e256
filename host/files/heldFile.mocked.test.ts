/*
 * Tests how `writeTextFile` saves when a file can't be replaced, by mocking parts of
 * `node:fs/promises`. Renaming always fails, and writing more than 20 bytes fails halfway. The
 * tests prepare and inspect files through the synchronous `node:fs` functions, which the mock
 * leaves alone. Each save passes the modification time from a preceding read, by which a change in
 * between can be noticed.
 */
import type * as files from 'node:fs/promises'
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { readTextFile, writeTextFile } from './textFiles.ts'

const refuse = (code: string) => Promise.reject(Object.assign(new Error(code), { code }))

/**
 * A callback that runs while the new text is being written to the disk. Tests set it to change the file at
 * that moment.
 */
const meanwhile = vi.hoisted(() => vi.fn<() => void>())

// Vitest moves this call above the imports, so `meanwhile` has to be created with `vi.hoisted` to
// exist by then.
vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof files>()
  return {
    ...real,
    rename: () => refuse('EBUSY'),
    chmod: async (place: string, mode: number) => {
      meanwhile()
      await real.chmod(place, mode)
    },
    writeFile: async (place: string, text: Buffer, options?: object) => {
      // Leaves the first 20 bytes on the disk before failing, as a full disk can. The 23 bytes of
      // `PORT=3 # more than fits` are thus cut off, while restoring `PORT=2` fits.
      await real.writeFile(place, text.subarray(0, 20), options)
      if (text.length > 20) await refuse('ENOSPC')
    },
  }
})

it('saves a file that can be written, but not replaced, and keeps the old text if the disk is full', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'held-'))
  const place = join(folder, '.env')
  writeFileSync(place, 'PORT=1')
  const { modifiedAtMs } = await readTextFile(place, '.env')
  await writeTextFile(place, { content: 'PORT=2', baseModifiedAtMs: modifiedAtMs })
  expect(readFileSync(place, 'utf8')).toBe('PORT=2')
  // No temporary file may remain beside the saved one.
  expect(readdirSync(folder)).toEqual(['.env'])

  // The first save changed the file, so the next one needs a fresh modification time.
  const { modifiedAtMs: baseModifiedAtMs } = await readTextFile(place, '.env')
  const save = writeTextFile(place, { content: 'PORT=3 # more than fits', baseModifiedAtMs })
  await expect(save).rejects.toThrow('The disk is full.')
  expect(readFileSync(place, 'utf8')).toBe('PORT=2')
})

it("keeps what an agent writes while the user's save is in progress", async () => {
  const folder = mkdtempSync(join(tmpdir(), 'held-'))
  const place = join(folder, 'a.ts')
  writeFileSync(place, 'old')
  const { modifiedAtMs: baseModifiedAtMs } = await readTextFile(place, 'a.ts')
  meanwhile.mockImplementationOnce(() => writeFileSync(place, "the agent's"))
  const save = writeTextFile(place, { content: "the user's", baseModifiedAtMs })
  await expect(save).rejects.toMatchObject({ code: 'file_changed' })
  expect(readFileSync(place, 'utf8')).toBe("the agent's")
  expect(readdirSync(folder)).toEqual(['a.ts'])
})

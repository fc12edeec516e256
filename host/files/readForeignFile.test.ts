/*
 * Checks on real files that the readers of `readForeignFile.ts` refuse what could block or never
 * end, and that `findCheckout` reports a repository it can't fully read. Both tests need `mkfifo`,
 * so they are skipped on Windows.
 */
import { spawnSync } from 'node:child_process'
import { symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { testFolder } from '../git/testRepository.ts'
import { findCheckout } from '../git/repository.ts'
import { readForeignFile, readForeignText, readForeignTextSync } from './readForeignFile.ts'

it.skipIf(process.platform === 'win32')(
  'reads regular files, but no pipes, devices or huge files',
  async () => {
    const folder = testFolder()
    const path = (name: string) => join(folder.path, name)
    writeFileSync(path('plain'), 'text')
    writeFileSync(path('huge'), '')
    // Sets the size to 1 TiB without writing any data. The limit is checked against the reported
    // size, before reading.
    truncateSync(path('huge'), 2 ** 40)
    spawnSync('mkfifo', [path('pipe')])
    // Opening follows the link, so the check sees the device and not the link.
    symlinkSync('/dev/zero', path('endless'))
    expect(await readForeignText(path('plain'))).toBe('text')
    expect(readForeignTextSync(path('plain'))).toBe('text')
    for (const [name, code] of [
      ['huge', 'EFBIG'],
      ['pipe', 'ENOTFILE'],
      ['endless', 'ENOTFILE'],
      ['missing', 'ENOENT'],
    ] as const) {
      // The async and the sync reader must fail with the same codes. `ENOENT` comes from opening
      // the file, the others from the check after it.
      await expect(readForeignFile(path(name))).rejects.toMatchObject({ code })
      expect(() => readForeignTextSync(path(name))).toThrow(expect.objectContaining({ code }))
    }
  },
)

it.skipIf(process.platform === 'win32')(
  "doesn't trust a repository whose commondir file can't be read",
  async () => {
    const folder = testFolder()
    folder.write({ '.git/HEAD': 'ref: refs/heads/main\n', '.git/objects/a': '', '.git/refs/a': '' })
    // Shows that the repository is fine before the pipe is added, so the pipe alone causes the
    // result below.
    expect(await findCheckout(folder.path)).not.toHaveProperty('isMisread')
    spawnSync('mkfifo', [join(folder.path, '.git/commondir')])
    expect(await findCheckout(folder.path)).toMatchObject({ isMisread: true })
  },
)

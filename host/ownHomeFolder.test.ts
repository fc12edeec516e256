import { chmodSync, mkdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { testFolder } from './git/testRepository.ts'
import { ownHomeFolder } from './ownHomeFolder.ts'

it.skipIf(process.platform === 'win32').each([
  ['new', () => undefined],
  ['from an older version', (folder: string) => (mkdirSync(folder), chmodSync(folder, 0o775))],
])("makes the app's folder in the user's home private if it is %s", (_name, prepare) => {
  const home = testFolder().path
  vi.stubEnv('HOME', home)
  prepare(join(home, '.quorvane'))
  expect(statSync(ownHomeFolder()).mode & 0o777).toBe(0o700)
})

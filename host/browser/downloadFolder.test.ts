/*
 * Checks the order in which sources for the download folder are tried, using a temporary home
 * folder.
 */
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { downloadFolder } from './downloadFolder.ts'

it.runIf(process.platform === 'linux')("finds the desktop's download folder in any language", () => {
  const home = mkdtempSync(join(tmpdir(), 'home-'))
  // No settings file exists yet, so this is the fallback.
  expect(downloadFolder(home, {})).toBe(join(home, 'Downloads'))
  mkdirSync(join(home, '.config'))
  const names =
    '# Written by the desktop\nXDG_DESKTOP_DIR="$HOME/Bureau"\nXDG_DOWNLOAD_DIR="$HOME/Téléchargements"\n'
  writeFileSync(join(home, '.config', 'user-dirs.dirs'), names)
  expect(downloadFolder(home, {})).toBe(join(home, 'Téléchargements'))
  // The file still names another folder, which shows that the environment variable wins.
  expect(downloadFolder(home, { XDG_DOWNLOAD_DIR: '/elsewhere' })).toBe('/elsewhere')
})

import { existsSync, readFileSync, realpathSync, renameSync, writeFileSync } from 'node:fs'
import type { StoredKeybindings } from '../../renderer/contracts/procedures/groups/desktop.ts'
import {
  DEFAULT_KEYBINDINGS,
  KeybindingsFileSchema,
  migrateKeybindingsFile,
  type KeybindingsFile,
} from '../../renderer/contracts/settings/keybindings.ts'
import { withoutByteOrderMark } from '../files/textEncoding.ts'
import { HostError } from '../http/hostError.ts'

/**
 * Reads the user's shortcuts. Users edit this file by hand. An invalid file throws, so that it isn't
 * overwritten with the defaults.
 */
export function readKeybindings(path: string): StoredKeybindings {
  if (!existsSync(path)) return { path, file: DEFAULT_KEYBINDINGS }
  let stored: KeybindingsFile
  try {
    stored = KeybindingsFileSchema.parse(JSON.parse(withoutByteOrderMark(readFileSync(path, 'utf8'))))
  } catch {
    throw new HostError(
      422,
      'invalid_keybindings',
      `The shortcuts in ${path} can't be read. Fix or delete the file.`,
    )
  }
  const file = migrateKeybindingsFile(stored)
  if (file === stored) return { path, file }
  try {
    return writeKeybindings(path, file)
  } catch {
    // The file with the shortcuts can't be converted to the current format, for example because the home
    // folder is read-only. The shortcuts still work.
    return { path, file }
  }
}

export function writeKeybindings(path: string, file: KeybindingsFile): StoredKeybindings {
  // Write a second file and rename it, so that a crash never leaves half a file. If the path is a link,
  // replace the file behind it, not the link: some users keep this file in a repository with their other
  // settings.
  const place = existsSync(path) ? realpathSync(path) : path
  writeFileSync(`${place}.new`, `${JSON.stringify(file, null, 2)}\n`)
  renameSync(`${place}.new`, place)
  return { path, file }
}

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

/** Users edit the file by hand. One that can't be read is told of, so that nobody saves the defaults over it. */
export function readKeybindings(path: string): StoredKeybindings {
  if (!existsSync(path)) return { path, file: DEFAULT_KEYBINDINGS }
  let stored: KeybindingsFile
  try {
    stored = KeybindingsFileSchema.parse(JSON.parse(withoutByteOrderMark(readFileSync(path, 'utf8'))))
  } catch {
    throw new HostError(
      422,
      'invalid_keybindings',
      `The shortcuts in ${path} can't be read. Mend or remove the file.`,
    )
  }
  const file = migrateKeybindingsFile(stored)
  if (file === stored) return { path, file }
  try {
    return writeKeybindings(path, file)
  } catch {
    // Whoever keeps it where nothing can be written, such as in a read-only home, has their shortcuts all the same.
    return { path, file }
  }
}

export function writeKeybindings(path: string, file: KeybindingsFile): StoredKeybindings {
  // A host that is killed meanwhile leaves the old file or the new one.
  // Some keep it in a repository with their other settings, and a link here.
  const place = existsSync(path) ? realpathSync(path) : path
  writeFileSync(`${place}.new`, `${JSON.stringify(file, null, 2)}\n`)
  renameSync(`${place}.new`, place)
  return { path, file }
}

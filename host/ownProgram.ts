import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'

/**
 * Returns the command that starts a program shipped with the host. `source` is
 * its path relative to this file.
 */
export function ownProgram(name: string, source: string): { command: string; args: string[] } {
  // The built program is next to the host's own, or in the folder that a test run sets. If there is no build,
  // run the program's source with the `tsx` loader.
  const folder = process.env.QUORVANE_PROGRAMS ?? fileURLToPath(new URL('.', import.meta.url))
  const built = join(folder, `${name}.js`)
  const args = existsSync(built)
    ? [built]
    : [
        '--import',
        pathToFileURL(createRequire(import.meta.url).resolve('tsx')).href,
        fileURLToPath(new URL(source, import.meta.url)),
      ]
  return { command: process.execPath, args }
}

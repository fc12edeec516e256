import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'

/** How to start a program that comes with the host. `source` is its path from this file. */
export function ownProgram(name: string, source: string): { command: string; args: string[] } {
  // Beside the host's own program once built, or where a test run has put it; from the sources it needs their loader.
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

import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import { fileURLToPath, pathToFileURL } from 'node:url'

/** How to start a program that comes with the host. `source` is its path from this file. */
export function ownProgram(name: string, source: string): { command: string; args: string[] } {
  // Beside the host's own program once built; from the sources it needs their loader.
  const built = fileURLToPath(new URL(`./${name}.js`, import.meta.url))
  const args = existsSync(built)
    ? [built]
    : [
        '--import',
        pathToFileURL(createRequire(import.meta.url).resolve('tsx')).href,
        fileURLToPath(new URL(source, import.meta.url)),
      ]
  return { command: process.execPath, args }
}

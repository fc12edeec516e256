import { readdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import { readForeignText } from '../files/readForeignFile.ts'
import { expandHome } from '../files/hostPath.ts'

/** Returns the machine names in the user's SSH settings, without patterns. */
export async function listSshAliases(file = join(homedir(), '.ssh', 'config'), depth = 0): Promise<string[]> {
  const text = await readForeignText(file).catch(() => '')
  const aliases: string[] = []
  for (const line of text.split('\n')) {
    const [, keyword = '', value = ''] = /^\s*(host|include)\s*[=\s]\s*(.+?)\s*$/i.exec(line) ?? []
    const words = value.match(/"[^"]*"|[^\s"]+/g) ?? []
    const comment = words.findIndex((word) => word.startsWith('#'))
    const names = words.slice(0, comment === -1 ? undefined : comment).map((word) => word.replaceAll('"', ''))
    // Leave out patterns, and names with spaces, which this app doesn't accept.
    if (keyword.toLowerCase() === 'host')
      aliases.push(...names.filter((name) => name && !/[*?!\s]/.test(name)))
    else if (keyword && depth < MAX_INCLUDES) {
      for (const path of await includedFiles(dirname(file), names)) {
        aliases.push(...(await listSshAliases(path, depth + 1)))
      }
    }
  }
  return [...new Set(aliases)]
}

/** How deeply `Include` lines may be nested, as in `ssh` itself. */
const MAX_INCLUDES = 16

/**
 * Returns the files of an `Include` line. Only the last part of a path may be a pattern, as in `config.d/*`.
 */
async function includedFiles(folder: string, patterns: readonly string[]): Promise<string[]> {
  const found = await Promise.all(
    patterns.map(async (pattern) => {
      const path = resolve(folder, expandHome(pattern))
      if (!/[*?]/.test(basename(path))) return [path]
      const parts = basename(path).replace(/[.+^${}()|[\]\\]/g, String.raw`\$&`)
      const names = new RegExp(`^${parts.replaceAll('*', '.*').replaceAll('?', '.')}$`)
      const entries = await readdir(dirname(path)).catch(() => [])
      return entries
        .filter((name) => names.test(name))
        .sort()
        .map((name) => join(dirname(path), name))
    }),
  )
  return found.flat()
}

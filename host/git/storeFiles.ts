import { lstat } from 'node:fs/promises'
import { join } from 'node:path'
import { ANY_LINE_ENDS } from './addNewFiles.ts'
import { git, LITERAL } from './git.ts'
import { MAX_NEW_FILE_BYTES, withPrivateIndex } from './snapshotFolder.ts'

/**
 * Stores the contents of a file, or of all files in a folder, and returns the ids under which Git has them, by
 * path. Leaves out what snapshots leave out. Git doesn't read files again that haven't changed since they were
 * committed.
 */
export async function storeFiles(folder: string, path: string): Promise<Map<string, string>> {
  return withPrivateIndex(folder, async (env) => {
    const list = async (...options: string[]) =>
      (await git(folder, [LITERAL, 'ls-files', '-z', ...options, '--', path], { env }))
        .split('\0')
        .filter(Boolean)
    const names = await list('--cached')
    for (const name of await list('--others', '--exclude-standard')) {
      const found = name.endsWith('/') ? undefined : await lstat(join(folder, name)).catch(() => undefined)
      const isKept = found?.isSymbolicLink() || (found?.isFile() && found.size <= MAX_NEW_FILE_BYTES)
      if (isKept) names.push(name)
    }
    const args = [...ANY_LINE_ENDS, 'update-index', '--add', '--remove', '-z', '--stdin']
    await git(folder, args, { env, input: names.join('\0') })
    const staged = (await list('--stage')).map((entry) => /^\d+ (\w+) \d\t(.+)$/s.exec(entry))
    return new Map(staged.flatMap((entry) => (entry ? [[entry[2]!, entry[1]!]] : [])))
  })
}

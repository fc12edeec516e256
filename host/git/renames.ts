import { git } from './git.ts'
import { HERE } from './readChanges.ts'

/**
 * Returns the path that a renamed file has in the last commit. Clients identify such
 * a file by its new path only.
 */
export async function stagedRenameSource(folder: string, path: string): Promise<string | undefined> {
  // Git only detects a rename if it compares both paths, so the search can't be limited to one.
  const args = ['diff', '--cached', '--name-status', '--find-renames', '--diff-filter=R', '--relative', '-z']
  const fields = (await git(folder, [...args, ...HERE])).split('\0')
  for (let index = 0; index + 2 < fields.length; index += 3) {
    if (fields[index + 2] === path) return fields[index + 1]
  }
  return undefined
}

import { git } from './git.ts'
import { HERE } from './readChanges.ts'

/** The path that a renamed file has in the last commit. Clients name such a file by its new path only. */
export async function stagedRenameSource(folder: string, path: string): Promise<string | undefined> {
  // Git sees a rename only when it looks at both paths, so it can't be asked for one.
  const args = ['diff', '--cached', '--name-status', '--find-renames', '--diff-filter=R', '--relative', '-z']
  const fields = (await git(folder, [...args, ...HERE])).split('\0')
  for (let index = 0; index + 2 < fields.length; index += 3) {
    if (fields[index + 2] === path) return fields[index + 1]
  }
  return undefined
}

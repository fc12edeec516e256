import { mkdir, rm } from 'node:fs/promises'
import { checkRef, checkRemoteUrl } from '../git/checkNames.ts'
import { git } from '../git/git.ts'

/** Only the newest state of a repository, in a new folder. Answers its commit. */
export async function fetchSource(folder: string, url: string, ref = 'HEAD'): Promise<string> {
  await mkdir(folder, { recursive: true })
  try {
    await git(folder, ['init', '--quiet'])
    await git(folder, [
      'fetch',
      '--quiet',
      '--depth=1',
      '--no-tags',
      '--',
      checkRemoteUrl(url),
      checkRef(ref),
    ])
    await git(folder, ['checkout', '--quiet', '--detach', 'FETCH_HEAD'])
    return (await git(folder, ['rev-parse', 'HEAD'])).trim()
  } catch (error) {
    await rm(folder, { recursive: true, force: true })
    throw error
  }
}

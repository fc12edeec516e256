import { mkdir, rm } from 'node:fs/promises'
import { checkRef, checkRemoteUrl } from '../git/checkNames.ts'
import { git } from '../git/git.ts'

/**
 * Downloads a single commit of a repository, by default the latest, into a new folder, and returns its id.
 * `signedInUrl` is the address with a password. It is passed to git in a way that shows it in no process list
 * and no message.
 */
export async function fetchSource(
  folder: string,
  url: string,
  ref = 'HEAD',
  signedInUrl?: string,
): Promise<string> {
  const env: Record<string, string> = signedInUrl
    ? {
        GIT_CONFIG_COUNT: '1',
        GIT_CONFIG_KEY_0: `url.${checkRemoteUrl(signedInUrl)}.insteadOf`,
        GIT_CONFIG_VALUE_0: url,
      }
    : {}
  await mkdir(folder, { recursive: true })
  try {
    await git(folder, ['init', '--quiet'])
    const source = ['--', checkRemoteUrl(url), checkRef(ref)]
    await git(folder, ['fetch', '--quiet', '--depth=1', '--no-tags', ...source], { env, isOwnSource: true })
    await git(folder, ['checkout', '--quiet', '--detach', 'FETCH_HEAD'])
    return (await git(folder, ['rev-parse', 'HEAD'])).trim()
  } catch (error) {
    await rm(folder, { recursive: true, force: true })
    throw error
  }
}

import type { GitRemoteInfo } from '../../renderer/contracts/records/gitStatus.ts'
import { parseGitRemoteUrl } from '../../renderer/contracts/wire/gitRemote.ts'
import { git } from './git.ts'

export type Remote = { name: string; url: string }

export async function listRemotes(folder: string, signal?: AbortSignal): Promise<Remote[]> {
  const lines = (await git(folder, ['remote', '-v'], { signal })).split('\n')
  return lines.flatMap((line) => {
    const [, name, url] = /^(\S+)\t(.*) \(fetch\)$/.exec(line) ?? []
    return name && url !== undefined ? [{ name, url }] : []
  })
}

/** The remote that a branch belongs to: the one it tracks, else the usual one, else any. */
export function mainRemote(remotes: readonly Remote[], tracking = ''): Remote | undefined {
  return (
    remotes.find(({ name }) => tracking.startsWith(`${name}/`)) ??
    remotes.find(({ name }) => name === 'origin') ??
    remotes[0]
  )
}

const PLATFORMS = [
  ['github', /(^|\.)github\./],
  ['gitlab', /(^|\.)gitlab\./],
  ['bitbucket', /(^|\.)bitbucket\./],
  ['azure', /(^|\.)(dev\.azure|visualstudio)\.com$/],
] as const

/** Null for a remote that is no repository of a forge, such as a folder. */
export function describeRemote({ name, url }: Remote): GitRemoteInfo | null {
  const repository = parseGitRemoteUrl(url, name)
  if (!repository) return null
  const { host, path } = repository
  const hostname = new URL(host).hostname
  const cut = path.lastIndexOf('/')
  return {
    // The web address: that of the remote may hold a password.
    url: `${host}/${path}`,
    platform: PLATFORMS.find(([, pattern]) => pattern.test(hostname))?.[0] ?? hostname,
    owner: path.slice(0, cut),
    repo: path.slice(cut + 1),
  }
}

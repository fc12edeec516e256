import { homedir } from 'node:os'
import { join } from 'node:path'
import { readForeignText } from '../files/readForeignFile.ts'
import type { GitRemoteInfo } from '../../renderer/contracts/records/git/gitStatus.ts'
import { parseGitRemoteUrl } from '../../renderer/contracts/wire/gitRemote.ts'
import { runGit } from './git.ts'
import type { Repository } from './repository.ts'
import { sshHostname } from './sshHostname.ts'

type Remote = {
  name: string
  url: string
  /** The complete URL, if `url` starts with a short form from the user's settings, such as `gh:`. */
  fullUrl?: string
  /**
   * The repository for pull requests that the user has chosen in `gh`: `base` means the repository of this
   * remote, and anything else is the name of another one.
   */
  ghResolved?: string
  /**
   * Whether fetches overwrite the user's own branches, as after `git clone --mirror`.
   * Unpushed commits would be lost.
   */
  isMirror?: boolean
}

/**
 * Reads the remotes from the repository's settings file. Calling Git would take a good
 * part of the time for a status.
 */
export async function readRemotes({ commonDir }: Repository): Promise<Remote[]> {
  const settings = await readForeignText(join(commonDir, 'config')).catch(() => '')
  const sections = settings.split(/^\s*(?=\[)/m)
  const remotes = sections.flatMap((section): Remote | Remote[] => {
    const [, name] = /^\[remote "((?:[^"\\]|\\.)+)"\]/i.exec(section) ?? []
    const [, url] = /^\s*url\s*=\s*"?(.*?)"?\s*$/im.exec(section) ?? []
    const [, ghResolved] = /^\s*gh-resolved\s*=\s*"?([^"\s]+)/im.exec(section) ?? []
    const isMirror = /^\s*fetch\s*=\s*"?\+?\S*:refs\/(heads\/|\*)/im.test(section)
    if (!name || !url) return []
    return { name: name.replace(/\\(.)/g, '$1'), url, isMirror, ...(ghResolved && { ghResolved }) }
  })
  if (!remotes.some(({ url }) => MAYBE_SHORT.test(url))) return remotes
  const forms = await knownShortForms()
  return remotes.map((remote) => {
    const form = forms.find(({ short }) => MAYBE_SHORT.test(remote.url) && remote.url.startsWith(short))
    return form ? { ...remote, fullUrl: form.full + remote.url.slice(form.short.length) } : remote
  })
}

/**
 * Matches URLs that may start with a short form from the user's settings, such as `gh:`. Excludes drives, and
 * host names with a dot.
 */
const MAYBE_SHORT = /^[^/\\@.:]{2,}:(?!\/\/)/

type ShortForm = { short: string; full: string }

/**
 * How long to cache the user's short forms of URLs, such as `gh:`. Otherwise, every status would need another
 * call to Git.
 */
const FORMS_KEPT_MS = 60_000
let keptForms: { readAt: number; forms: Promise<ShortForm[]> } | undefined

function knownShortForms(): Promise<ShortForm[]> {
  if (!keptForms || Date.now() - keptForms.readAt >= FORMS_KEPT_MS) {
    const forms = readShortForms()
    keptForms = { readAt: Date.now(), forms }
    forms.catch(() => (keptForms = undefined))
  }
  return keptForms.forms
}

/** Returns the user's short forms of URLs. The longest is first, because Git uses the longest match. */
async function readShortForms(): Promise<ShortForm[]> {
  const wanted = ['--null', '--get-regexp', String.raw`^url\..*\.insteadof$`]
  const { output } = await runGit(homedir(), ['config', '--global', '--includes', ...wanted])
  const forms = output
    .toString('utf8')
    .split('\0')
    .flatMap((entry) => {
      const [, full, short] = /^url\.(.*)\.insteadof\n(.+)$/s.exec(entry) ?? []
      return full && short ? [{ short, full }] : []
    })
  return forms.toSorted((one, other) => other.short.length - one.short.length)
}

/** Returns the remote that a branch tracks, or else `origin`, or else any remote. */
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

/** Returns null if the remote isn't on a code forge, for example if it is a folder. */
export function describeRemote({ name, url: written, fullUrl: url = written }: Remote): GitRemoteInfo | null {
  const repository = parseGitRemoteUrl(url, name)
  if (!repository) return null
  const { path } = repository
  const named = new URL(repository.host).hostname
  const reached = /^https?:/i.test(url) ? named : sshHostname(named)
  // The SSH settings may resolve the name of a company's own forge to an IP
  // address, which isn't worth showing.
  const hostname = PLATFORMS.some(([, pattern]) => pattern.test(reached)) ? reached : named
  const host = repository.host.replace(named, hostname)
  const cut = path.lastIndexOf('/')
  return {
    // Use the web address, since the remote's URL may contain a password.
    url: `${host}/${path}`,
    platform: PLATFORMS.find(([, pattern]) => pattern.test(hostname))?.[0] ?? hostname,
    owner: path.slice(0, cut),
    repo: path.slice(cut + 1),
  }
}

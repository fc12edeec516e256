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
  /** Where the user's settings have a short form for the start of it, such as `gh:`. */
  fullUrl?: string
  /** What the user told `gh` about where pull requests go: `base` for here, or a repository by name. */
  ghResolved?: string
  /** Fetches into the user's own branches, as `git clone --mirror` sets it up: whatever isn't pushed would go. */
  isMirror?: boolean
}

/** Reads them from the repository's settings: asking git would be a good part of the time that a status takes. */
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

/** No host of a forge, nor a drive. */
const MAYBE_SHORT = /^[^/\\@.:]{2,}:(?!\/\/)/

type ShortForm = { short: string; full: string }

/** Each status would start one more git. */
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

/** As for git, the longest one counts. */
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
export function describeRemote({ name, url: written, fullUrl: url = written }: Remote): GitRemoteInfo | null {
  const repository = parseGitRemoteUrl(url, name)
  if (!repository) return null
  const { path } = repository
  const named = new URL(repository.host).hostname
  const reached = /^https?:/i.test(url) ? named : sshHostname(named)
  // Behind the name of a company's own forge may stand a number, which is nothing to show.
  const hostname = PLATFORMS.some(([, pattern]) => pattern.test(reached)) ? reached : named
  const host = repository.host.replace(named, hostname)
  const cut = path.lastIndexOf('/')
  return {
    // The web address: that of the remote may hold a password.
    url: `${host}/${path}`,
    platform: PLATFORMS.find(([, pattern]) => pattern.test(hostname))?.[0] ?? hostname,
    owner: path.slice(0, cut),
    repo: path.slice(cut + 1),
  }
}

import { parseUrl } from '../helpers/parseUrl.ts'

/** The forge repository to which a git remote points, for looking up its pull requests and runs. */
export type ForgeRepoRef = {
  /** The forge's web address. For Azure DevOps, it includes the organization. */
  host: string
  path: string
  /** Name of the git remote, such as `origin`. */
  remote: string
}

const AZURE_WEB_HOST = 'dev.azure.com'
const AZURE_SSH_HOST = 'ssh.dev.azure.com'
/** The domain of Azure DevOps's predecessor, which some organizations still use. */
const OLD_AZURE_DOMAIN = '.visualstudio.com'

/** Null if the address isn't that of a repository on a forge, such as a path on this machine. */
export function parseGitRemoteUrl(address: string, remote: string): ForgeRepoRef | null {
  const url = parseUrl(toUrlText(address))
  if (!url || !['https:', 'http:', 'ssh:'].includes(url.protocol)) return null
  const segments = hasDotSegment(address) ? null : pathSegments(url)
  if (!segments) return null

  const hostname = url.hostname.toLowerCase()
  const [first, second, third, fourth] = segments
  const isSsh = url.protocol === 'ssh:'
  if (segments.length === 4) {
    if (isSsh && hostname === AZURE_SSH_HOST && first === 'v3') {
      return { host: azureOrganization(second), path: `${third}/${fourth}`, remote }
    }
    if (!isSsh && hostname === AZURE_WEB_HOST && third === '_git') {
      return { host: azureOrganization(first), path: `${second}/${fourth}`, remote }
    }
  }
  const marker = segments.indexOf('_git')
  if (hostname.endsWith(OLD_AZURE_DOMAIN) && marker >= 0) {
    const project = segments[marker - 1]
    const repository = segments[marker + 1]
    return project && repository
      ? { host: `https://${url.host}`, path: `${project}/${repository}`, remote }
      : null
  }
  if (segments.length < 2) return null
  // The port of an SSH address doesn't apply to the web address.
  return { host: `https://${isSsh ? hostname : url.host}`, path: segments.join('/'), remote }
}

/**
 * Returns the same key for the SSH and the web address of a repository. Null if the remote is a folder, since
 * that means nothing on another machine.
 */
export function repositoryKeyOf(address: string): string | null {
  const repository = parseGitRemoteUrl(address, 'origin')
  return repository && `${repository.host}/${repository.path}`.toLowerCase()
}

/**
 * Converts git's short form `user@host:path` to a URL. Doesn't change Windows paths such as `C:\repo`, in
 * which a single letter precedes the colon.
 */
function toUrlText(address: string): string {
  if (address.includes('://')) return address
  const [, host, path] = /^(?:[^@/]+@)?([^/:]{2,}):(.+)$/s.exec(address) ?? []
  return host ? `ssh://${host}/${path}` : address
}

/**
 * Whether the address contains `.` or `..` as a folder. Such addresses are rejected: parsing the URL would
 * resolve these folders, and the result could name another repository than the one that git uses.
 */
function hasDotSegment(address: string): boolean {
  return /[/\\:](?:\.|%2e){1,2}(?=[/\\?#]|$)/i.test(address)
}

function pathSegments(url: URL): string[] | null {
  const path = url.pathname.replace(/^\/+|\/+$/g, '').replace(/\.git$/, '')
  try {
    const segments = path.split('/').map(decodeURIComponent)
    return segments.every((segment) => /^(?!\.{1,2}$)[^\\/\0\r\n]+$/.test(segment)) ? segments : null
  } catch {
    // The path has an invalid percent escape.
    return null
  }
}

function azureOrganization(name = ''): string {
  return `https://${AZURE_WEB_HOST}/${encodeURIComponent(name)}`
}

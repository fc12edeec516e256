import { parseUrl } from '../contracts/helpers/parseUrl.ts'
import type { ProjectLocation } from '../contracts/records/projects/location.ts'
import { stripDriveLetterSlash } from '../frame/util/paths.ts'
import { currentPlatform } from '../runtime/values/platform.ts'
import { joinLocationPath } from '../state/files/editorPaths.ts'

/* Agents write paths in many forms: relative, absolute, as Windows paths of WSL files, and as URLs. */

/** Returns the path inside the project, or the full path of a file elsewhere. */
export function toProjectRelativePath(path: string, location: ProjectLocation): string {
  return pathWithinProject(path, location) ?? normalizeChatPath(path, { preserveAbsolute: true })
}

export function toProjectRelativeLabel(path: string, location: ProjectLocation): string {
  const within = pathWithinProject(path, location)
  return within === undefined ? stripDriveLetterSlash(path) : within || '.'
}

export function normalizeChatPath(text: string, { preserveAbsolute = false } = {}): string {
  const trimmed = text.trim()
  const url = trimmed.startsWith('file://') ? parseUrl(trimmed) : undefined
  const path = stripDriveLetterSlash(url?.pathname ?? trimmed)
    .replace(/^\.\//, '')
    .replaceAll('\\', '/')
  const collapsed = path.replace(/\/+/g, '/')
  if (!preserveAbsolute) return collapsed.replace(/^\//, '')
  return /^\/\/[^/]/.test(path) ? `/${collapsed}` : collapsed
}

/**
 * Returns the full path of a file. The home project is for work that belongs to no project folder, so links
 * there use full paths. Its location is the user's home folder.
 */
export function toHomeProjectFilePath(text: string, location: ProjectLocation): string {
  const url = /^file:/i.test(text) ? parseUrl(text) : undefined
  const path = stripDriveLetterSlash(
    url ? `${url.hostname && `//${url.hostname}`}${decodePath(url.pathname)}` : text,
  )
  const isWindowsPath =
    /^(?:[A-Za-z]:[/\\]|\\\\)/.test(path) || (path.startsWith('/') && location.kind === 'windows')
  if (isWindowsPath) return path.replaceAll('\\', '/')
  return path.startsWith('/') ? path : joinLocationPath(location, path.replace(/^~[/\\]/, ''))
}

function pathWithinProject(text: string, location: ProjectLocation): string | undefined {
  const path = normalizeChatPath(text, { preserveAbsolute: true })
  for (const given of location.kind === 'wsl' ? [location.linuxPath, location.uncPath] : [location.path]) {
    const root = normalizeChatPath(given, { preserveAbsolute: true }).replace(/\/+$/, '')
    // Linux is case-sensitive: ~/Work and ~/work are two folders.
    const isExact = location.kind === 'posix' && currentPlatform() === 'linux'
    // macOS stores an accent separately from its letter, while models write both as one character. So compare
    // normalized names.
    const comparable = (name: string) => `${isExact ? name : name.toLowerCase()}/`.normalize()
    if (root && comparable(path).startsWith(comparable(root)))
      return path.split('/').slice(root.split('/').length).join('/')
  }
  return undefined
}

export function decodePath(path: string): string {
  try {
    return decodeURIComponent(path)
  } catch {
    // A percent sign that encodes nothing is part of the name, so return the path as it is.
    return path
  }
}

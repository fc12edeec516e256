import { parseWslUncPath, wslUncPath } from '../contracts/helpers/wslPath.ts'
import type { AgentEnvironment } from '../contracts/records/agents/agentEnvironment.ts'
import type { ProjectLocation } from '../contracts/records/projects/location.ts'

/** Where on this machine to create a project: natively or in a WSL distribution. */
export type RuntimeChoice = AgentEnvironment
type LocationKind = ProjectLocation['kind']

/**
 * Creates a location. The path isn't normalized, because only its own machine can decide which paths are
 * equal.
 */
export function projectLocationFromPath(path: string, platform: string | undefined): ProjectLocation {
  const wsl = parseWslUncPath(path)
  if (wsl) return { kind: 'wsl', ...wsl, uncPath: path }
  return { kind: platform === 'win32' ? 'windows' : 'posix', path }
}

export function remoteProjectLocation(
  connectionKey: string,
  path: string,
  platform?: string,
): ProjectLocation {
  const guessed = /^([a-z]:[\\/]|\\\\)/i.test(path) ? 'win32' : 'linux'
  return { ...projectLocationFromPath(path, platform ?? guessed), remoteServerId: connectionKey }
}

export function runtimeKeyOfLocation(location: ProjectLocation): string {
  return location.kind === 'wsl' ? location.distro : 'native'
}

export function directoryKindFor(choice: RuntimeChoice, platform: string | undefined): LocationKind {
  if (choice.kind === 'wsl') return 'wsl'
  return platform === 'win32' ? 'windows' : 'posix'
}

export function defaultWslParentFolder(distro: string): string {
  return wslUncPath(distro, 'home')
}

export function joinChildPath(parent: string, child: string, kind: LocationKind): string {
  return withoutTrailingSeparators(parent) + separatorOf(kind) + child
}

export function parentFolderOf(path: string, kind: LocationKind): string {
  const folder = withoutTrailingSeparators(path)
  const cut = folder.lastIndexOf(separatorOf(kind))
  if (cut < 0) return folder
  const parent = folder.slice(0, cut)
  if (kind === 'posix') return parent || '/'
  return /^[a-z]:$/i.test(parent) ? `${parent}\\` : parent
}

/**
 * Splits a path for display. If there isn't enough space, the head is truncated and the tail stays visible.
 */
export function splitPathForDisplay(path: string): { head: string; tail: string } {
  const cut = Math.max(0, path.lastIndexOf('/'), path.lastIndexOf('\\'))
  return { head: path.slice(0, cut), tail: path.slice(cut) }
}

export const withoutTrailingSeparators = (path: string) => path.replace(/[\\/]+$/, '')
const separatorOf = (kind: LocationKind) => (kind === 'posix' ? '/' : '\\')

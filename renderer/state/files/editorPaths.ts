import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import type { FilesRootContext } from './filesRoot.ts'

/*
 * An open file is identified by its path relative to the project, or by its absolute path if it is outside.
 */

export function joinLocationPath(location: ProjectLocation, relativePath?: string | null): string {
  if (location.kind === 'wsl') {
    return [location.linuxPath, relativePath ?? []].flat().join('/').replace(/\/+/g, '/')
  }
  const { kind, path } = location
  if (!relativePath) return path
  if (kind === 'windows') {
    return path + (/[\\/]$/.test(path) ? '' : '\\') + relativePath.replaceAll('/', '\\')
  }
  return path + (path.endsWith('/') ? '' : '/') + relativePath
}

export function isAbsoluteEditorPath(path: string): boolean {
  return /^(?:\/|[A-Za-z]:[/\\])/.test(path)
}

/** Converts a path that leads out of the project to an absolute one. */
export function resolveProjectRelativePath(
  root: Pick<FilesRootContext, 'projectLocation'> | null,
  path: string,
): string {
  const climbs = path.replaceAll('\\', '/').split('/').includes('..')
  return root && climbs && !isAbsoluteEditorPath(path) ? joinLocationPath(root.projectLocation, path) : path
}

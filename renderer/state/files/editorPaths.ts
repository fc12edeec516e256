import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import type { FilesRootContext } from './filesRoot.ts'

/* An open file is known by its path relative to the project, or by its absolute path when it lies outside. */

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

/** A path that climbs out of the project becomes an absolute one. */
export function resolveProjectRelativePath(
  root: Pick<FilesRootContext, 'projectLocation'> | null,
  path: string,
): string {
  const climbs = path.replaceAll('\\', '/').split('/').includes('..')
  return root && climbs && !isAbsoluteEditorPath(path) ? joinLocationPath(root.projectLocation, path) : path
}

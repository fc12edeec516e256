import { type ProjectLocation, projectLocationPath } from '../../contracts/records/projects/location.ts'
import { isAbsoluteEditorPath } from '../../state/files/editorPaths.ts'

/**
 * Returns the URI of a file for the code editor and the language servers. Files outside the root have one,
 * too.
 */
export function fileUriForLocationPath(location: ProjectLocation, path: string): string {
  const full = isAbsoluteEditorPath(path) ? path : `${projectLocationPath(location)}/${path}`
  const segments = full.split(/[\\/]/).filter(Boolean)
  return `file:///${segments.map((segment) => encodeURIComponent(segment).replaceAll('%3A', ':')).join('/')}`
}

/**
 * Converts the decoded path of a URI back to the editor's path. It is relative if the file is inside the root
 * folder.
 */
export function editorPathOfUriPath(rootPath: string, filePath: string): string {
  const withoutDriveSlash = (path: string) =>
    path.replace(/^\/([a-z]):/i, (_, drive: string) => `${drive.toUpperCase()}:`)
  const root = `${withoutDriveSlash(rootPath).replace(/\/$/, '')}/`
  const file = withoutDriveSlash(filePath)
  return file.startsWith(root) ? file.slice(root.length) : file
}

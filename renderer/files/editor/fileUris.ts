import { type ProjectLocation, projectLocationPath } from '../../contracts/records/projects/location.ts'
import { isAbsoluteEditorPath } from '../../state/files/editorPaths.ts'

/** Names a file for the code editor and for language servers. One outside the root has its own address. */
export function fileUriForLocationPath(location: ProjectLocation, path: string): string {
  const full = isAbsoluteEditorPath(path) ? path : `${projectLocationPath(location)}/${path}`
  const segments = full.split(/[\\/]/).filter(Boolean)
  return `file:///${segments.map((segment) => encodeURIComponent(segment).replaceAll('%3A', ':')).join('/')}`
}

/** The way back, from the decoded paths of two addresses: relative where the file lies under the root. */
export function editorPathOfUriPath(rootPath: string, filePath: string): string {
  const withoutDriveSlash = (path: string) =>
    path.replace(/^\/([a-z]):/i, (_, drive: string) => `${drive.toUpperCase()}:`)
  const root = `${withoutDriveSlash(rootPath).replace(/\/$/, '')}/`
  const file = withoutDriveSlash(filePath)
  return file.startsWith(root) ? file.slice(root.length) : file
}

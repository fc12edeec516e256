import { locationAtPath } from '../../contracts/records/projects/location.ts'
import type { ProjectFile } from '../../contracts/records/projects/projectFile.ts'
import { splitDirAndBasename } from '../../frame/util/paths.ts'
import { callHost } from '../../runtime/bridge.ts'
import { isAbsoluteEditorPath } from './editorPaths.ts'
import type { FilesRootContext } from './filesRoot.ts'

/* Reads and writes the editor's files, on whichever machine the project is. */

export async function readEditorFile(root: FilesRootContext, path: string): Promise<ProjectFile> {
  const file = await findEditorFile(root, path)
  if (file.status === 'missing' && isAbsoluteEditorPath(path)) throw new Error(`File not found: ${path}`)
  return file
}

/** Reads a file for the editor. Doesn't throw if the file is missing, so check the status of the result. */
export function findEditorFile(root: FilesRootContext, path: string): Promise<ProjectFile> {
  const { projectLocation } = root
  return isAbsoluteEditorPath(path)
    ? callHost('readExternalFile', { projectLocation, absolutePath: path })
    : callHost('readProjectFile', { projectLocation, path })
}

/** Creates an empty file. Outside the project, its folder must exist. */
export async function createEditorFile(root: FilesRootContext, path: string): Promise<void> {
  const { projectLocation } = root
  const { dirWithSlash, basename } = splitDirAndBasename(path)
  const file = isAbsoluteEditorPath(path)
    ? { projectLocation: locationAtPath(projectLocation, dirWithSlash), path: basename }
    : { projectLocation, path }
  await callHost('createProjectEntry', { ...file, type: 'file' })
}

/** Writes a file. Rejects if the file on disk has changed after `baseModifiedAtMs`. */
export function writeEditorFile(
  root: FilesRootContext,
  path: string,
  content: string,
  baseModifiedAtMs: number,
): Promise<{ modifiedAtMs: number }> {
  const write = { projectLocation: root.projectLocation, content, baseModifiedAtMs }
  return isAbsoluteEditorPath(path)
    ? callHost('writeExternalFile', { ...write, absolutePath: path })
    : callHost('writeProjectFile', { ...write, path })
}

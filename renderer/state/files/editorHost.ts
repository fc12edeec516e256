import type { ProjectFile } from '../../contracts/records/projects/projectFile.ts'
import { callHost } from '../../runtime/bridge.ts'
import { isAbsoluteEditorPath } from './editorPaths.ts'
import type { FilesRootContext } from './filesRoot.ts'

/* Reads and writes files of the editor, wherever the project lives. */

export async function readEditorFile(root: FilesRootContext, path: string): Promise<ProjectFile> {
  const { projectLocation } = root
  if (!isAbsoluteEditorPath(path)) return callHost('readProjectFile', { projectLocation, path })
  const file = await callHost('readExternalFile', { projectLocation, absolutePath: path })
  if (file.status === 'missing') throw new Error(`File not found: ${path}`)
  return file
}

/** Fails when the file has changed since `baseModifiedAtMs`. */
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

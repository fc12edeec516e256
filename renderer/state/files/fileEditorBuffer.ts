import type { ProjectFile } from '../../contracts/records/projects/projectFile.ts'

/** A file open in the editor. */
export type FileEditorBuffer = {
  /** Its key: see `editorPaths.ts`. */
  path: string
  /** `ready` for text; anything else says why the file can't be edited. */
  status: ProjectFile['status']
  /** As the host told at the last load or save. */
  modifiedAtMs: number
  content: string
  savedContent: string
  lineEnding: 'lf' | 'crlf'
  hasBom: boolean
  isDirty: boolean
  /** A placeholder until the first load has ended. */
  isLoading: boolean
  /** Name the load and the save under way: a result for any other is out of date. */
  loadId?: string
  saveId?: string
  /** Went to the host, which may have written it: its answer was lost with the connection. */
  unconfirmedContent?: string
  binaryContentBase64?: string
  sizeBytes?: number
  /** Shown beside the file. */
  gitDiff?: GitDiff
}

export type GitDiff = { diff: string }

export function createPlaceholder(path: string, loadId: string, gitDiff?: GitDiff): FileEditorBuffer {
  return { ...emptyBuffer(path, 'ready', 0), isLoading: true, loadId, ...(gitDiff && { gitDiff }) }
}

export function createBuffer(path: string, file: ProjectFile, gitDiff?: GitDiff): FileEditorBuffer {
  const buffer = emptyBuffer(path, file.status, file.modifiedAtMs)
  const { content = '', lineEnding = 'lf', hasBom = false, contentBase64, sizeBytes } = file
  return {
    ...buffer,
    ...(file.status === 'ready'
      ? { content, savedContent: content, lineEnding, hasBom }
      : {
          ...(contentBase64 !== undefined && { binaryContentBase64: contentBase64 }),
          ...(sizeBytes !== undefined && { sizeBytes }),
        }),
    ...(gitDiff && { gitDiff }),
  }
}

/** What the host would answer for a file that is open already. */
export function bufferAsFile(buffer: FileEditorBuffer): ProjectFile {
  const { path, status, modifiedAtMs, content, lineEnding, hasBom, binaryContentBase64, sizeBytes } = buffer
  if (status === 'ready') return { path, status, modifiedAtMs, content, lineEnding, hasBom }
  return {
    path,
    status,
    modifiedAtMs,
    ...(binaryContentBase64 !== undefined && { contentBase64: binaryContentBase64 }),
    ...(sizeBytes !== undefined && { sizeBytes }),
  }
}

function emptyBuffer(path: string, status: string, modifiedAtMs: number): FileEditorBuffer {
  return {
    path,
    status,
    modifiedAtMs,
    content: '',
    savedContent: '',
    lineEnding: 'lf',
    hasBom: false,
    isDirty: false,
    isLoading: false,
  }
}

import type { ProjectFile } from '../../contracts/records/projects/projectFile.ts'

export type FileEditorBuffer = {
  /** Relative to the project, or absolute if the file is outside it. */
  path: string
  /** `ready` for text; anything else says why the file can't be edited. */
  status: ProjectFile['status']
  /** When the file was last changed on disk, as reported by the host at the last load or save. */
  modifiedAtMs: number
  content: string
  savedContent: string
  lineEnding: 'lf' | 'crlf'
  hasBom: boolean
  isDirty: boolean
  /** Whether this is a placeholder until the first load has ended. */
  isLoading: boolean
  /** The ids of the load and the save that are in progress. Results of earlier ones are ignored. */
  loadId?: string
  saveId?: string
  /** Text that the host may have written: the connection was lost before it answered. */
  unconfirmedContent?: string
  binaryContentBase64?: string
  sizeBytes?: number
  /**
   * The git diff of the file, if it was opened from a list of changes. The editor marks the changed lines.
   */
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

/** Returns an open file in the format in which the host returns files. */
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

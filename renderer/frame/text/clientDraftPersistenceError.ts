import { t } from './t.ts'

/** Thrown if an attachment exceeds the size limit for drafts in this browser. */
export class DraftFileTooLargeError extends Error {
  override name = 'DraftFileTooLargeError'
  readonly code = 'file_too_large'
  readonly fileName: string
  readonly maxBytes: number

  constructor(fileName: string, maxBytes: number) {
    super('Client draft attachment exceeds the upload size limit.')
    this.fileName = fileName
    this.maxBytes = maxBytes
  }
}

/** Returns the error to show when a draft or its attachment can't be saved in this browser. */
export const clientDraftPersistenceError = (cause?: unknown): Error =>
  new Error(
    cause instanceof DraftFileTooLargeError
      ? t('{name} is too large to attach. The limit is {megabytes} MB.', {
          name: cause.fileName,
          megabytes: Math.floor(cause.maxBytes / 1024 / 1024),
        })
      : t("A draft couldn't be saved on this device."),
    { cause },
  )

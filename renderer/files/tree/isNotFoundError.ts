import { errorText } from '../../frame/text/errorText.ts'

/**
 * Whether a path doesn't exist. This includes paths below a folder that was replaced by a file. Some
 * connections transmit only the error's text.
 */
export function isNotFoundError(error: unknown): boolean {
  const { code } = (error ?? {}) as { code?: unknown }
  return code === 'ENOENT' || code === 'ENOTDIR' || /\b(?:ENOENT|ENOTDIR)\b/.test(errorText(error))
}

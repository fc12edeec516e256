import { errorText } from '../../frame/text/errorText.ts'

/**
 * Whether the error means that a path doesn't exist, such as a path below a folder that was replaced by a
 * file. Also checks the error's text, because some connections transmit nothing else.
 */
export function isNotFoundError(error: unknown): boolean {
  const { code } = (error ?? {}) as { code?: unknown }
  return code === 'ENOENT' || code === 'ENOTDIR' || /\b(?:ENOENT|ENOTDIR)\b/.test(errorText(error))
}

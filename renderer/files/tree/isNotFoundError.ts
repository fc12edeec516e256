import { errorText } from '../../frame/text/errorText.ts'

/** Also below a folder that became a file. Some roads to a host keep only an error's text. */
export function isNotFoundError(error: unknown): boolean {
  const { code } = (error ?? {}) as { code?: unknown }
  return code === 'ENOENT' || code === 'ENOTDIR' || /\b(?:ENOENT|ENOTDIR)\b/.test(errorText(error))
}

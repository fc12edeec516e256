import { errorText } from '../../frame/text/errorText.ts'

/** Some roads to a host keep only an error's text. */
export function isNotFoundError(error: unknown): boolean {
  return (error as { code?: unknown } | null)?.code === 'ENOENT' || /\bENOENT\b/.test(errorText(error))
}

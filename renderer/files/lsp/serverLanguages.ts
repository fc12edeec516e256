import { editorLanguageForPath } from '../editor/editorLanguages.ts'

/** The editor's languages that each server supports. */
const SERVERS: Record<string, readonly string[]> = {
  typescript: ['typescript', 'javascript'],
  python: ['python'],
  go: ['go'],
  css: ['css', 'scss', 'less'],
  html: ['html'],
  json: ['json'],
  rust: ['rust'],
}

export function serverLanguageForPath(path: string): string | undefined {
  // Although JSON5 is highlighted as JavaScript, it isn't valid JavaScript, so the server would only report
  // errors.
  if (/\.json5$/i.test(path)) return undefined
  const language = editorLanguageForPath(path)
  return Object.keys(SERVERS).find((server) => editorLanguagesForServer(server).includes(language))
}

export const editorLanguagesForServer = (server: string) => SERVERS[server] ?? []

export function lspLanguageIdForPath(path: string): string {
  const language = editorLanguageForPath(path)
  // Allow comments in JSON files, as the editor does. Many configuration files contain some, and each would
  // be shown as an error.
  if (language === 'json') return 'jsonc'
  return /\.[jt]sx$/i.test(path) ? `${language}react` : language
}

import { editorLanguageForPath } from '../editor/editorLanguages.ts'

/** The editor's languages that each server speaks. */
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
  // It is coloured as JavaScript, but is none.
  if (/\.json5$/i.test(path)) return undefined
  const language = editorLanguageForPath(path)
  return Object.keys(SERVERS).find((server) => editorLanguagesForServer(server).includes(language))
}

export const editorLanguagesForServer = (server: string) => SERVERS[server] ?? []

export function lspLanguageIdForPath(path: string): string {
  const language = editorLanguageForPath(path)
  // As the editor itself takes it: many a project's settings have comments, which would all count as errors.
  if (language === 'json') return 'jsonc'
  return /\.[jt]sx$/i.test(path) ? `${language}react` : language
}

/** What a host tells its own desktop windows of a language server. */
export type LanguageServerEvent = { sessionId: string } & (
  | { type: 'lsp-message'; message: object }
  | { type: 'lsp-status'; status: 'starting' | 'ready' | 'error' | 'stopped' }
)

/** Language server messages and status changes that a host sends to its own desktop windows. */
export type LanguageServerEvent = { sessionId: string } & (
  | { type: 'lsp-message'; message: object }
  | { type: 'lsp-status'; status: 'starting' | 'ready' | 'error' | 'stopped' }
)

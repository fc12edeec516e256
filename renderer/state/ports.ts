import type { ClientDraftDatabase } from './drafts/clientDraftDatabase.ts'

/*
 * What the stores and their selectors need of folders above them, which they must not import. Start-up fills these
 * with `fillStatePorts` before the first render; the members named like hooks are hooks.
 */

export interface StatePorts {
  /** None where the browser has no database: drafts are then kept without a journal, files without a copy. */
  clientDrafts: ClientDraftDatabase | null

  /** How many pictures and videos a thread shows, those still on another machine included. */
  useThreadMediaCount: (threadId: string | null) => number
  /** A host may bind a client to one of its workspaces; all others show the one that the user has chosen. */
  isWorkspaceBoundClient: () => boolean
  useBoundWorkspaceId: () => string | undefined
  useActiveWorkspaceId: () => string | undefined
  messageLinks: MessageLinks | null
}

export type MessageLinks = {
  /** The addresses that a text in Markdown links to, in order. */
  listAddresses: (markdown: string) => string[]
  /** Rewrites what an agent writes in its own way; none for most agents. */
  formatterFor: (agentKind: string) => ((markdown: string) => string) | undefined
  /** Reads the links that we make of paths. None for any other address. */
  parseLocalLink: (address: string) => PathReference | 'unreadable' | undefined
  /** Reads "src/a.ts:12" and the like. */
  parseProjectPath: (text: string) => PathReference | undefined
}
export type PathReference =
  | { kind: 'file'; path: string; line?: number; endLine?: number }
  | { kind: 'folder'; path: string }

export const ports: StatePorts = {
  clientDrafts: null,
  useThreadMediaCount: () => 0,
  isWorkspaceBoundClient: () => false,
  useBoundWorkspaceId: () => undefined,
  useActiveWorkspaceId: () => undefined,
  messageLinks: null,
}

export function fillStatePorts(filled: Partial<StatePorts>): void {
  Object.assign(ports, filled)
}

import { notBuiltPort } from '../contracts/notBuilt.ts'
import { createStore, type StoreApi } from 'zustand'
import type { ClientDraftDatabase } from './drafts/clientDraftDatabase.ts'

/*
 * What the stores and their selectors need of folders above them, which they must not import. Start-up fills these
 * with `fillStatePorts` before the first render; the members named like hooks are hooks.
 */

export interface StatePorts {
  /** None where the browser has no database: drafts are then kept without a journal, files without a copy. */
  clientDrafts: ClientDraftDatabase | null
  /** Counts what users do, with their consent. */
  captureAnalyticsEvent: (name: string, properties: Record<string, unknown>) => void

  terminalPanel: ReadableStore<TerminalPanel>
  sideChatPanel: ReadableStore<SideChatPanel>
  /** How many pictures and videos a thread shows, those still on another machine included. */
  useThreadMediaCount: (threadId: string | null) => number
  /** A host may bind a client to one of its workspaces; all others show the one that the user has chosen. */
  isWorkspaceBoundClient: () => boolean
  useBoundWorkspaceId: () => string | undefined
  useActiveWorkspaceId: () => string | undefined
  /** None while no conversation has been drawn: it brings the reader of Markdown. */
  messageLinks: MessageLinks | null
}

export type ReadableStore<State> = Pick<StoreApi<State>, 'getState' | 'getInitialState' | 'subscribe'>

export type TerminalTab = {
  id: string
  projectId: string
  worktreePath?: string
  splitId?: string
  runActionId?: string
}
export type TerminalPanel = {
  isOpen: boolean
  /** A panel of a project follows the threads; a global one is the same everywhere. */
  source: 'global' | 'project'
  explicitlyOpened: boolean
  activeProjectId: string | null
  activeWorktreePath?: string | null
  tabs: readonly TerminalTab[]
  streamingTabs: Readonly<Record<string, boolean>>
  runningTabs: Readonly<Record<string, boolean>>
  setPanelScope: (projectId: string, worktreePath: string | null) => void
}

/** The side chat shown beside the panes belongs to its source thread. */
export type SideChatPanel = { entry: { source: { id: string } } | null }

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

const closedTerminalPanel: TerminalPanel = {
  isOpen: false,
  source: 'project',
  explicitlyOpened: false,
  activeProjectId: null,
  tabs: [],
  streamingTabs: {},
  runningTabs: {},
  setPanelScope: () => undefined,
}

export const ports: StatePorts = {
  clientDrafts: null,
  captureAnalyticsEvent: notBuiltPort('analytics', () => undefined),
  terminalPanel: notBuiltPort(
    'terminals',
    createStore(() => closedTerminalPanel),
  ),
  sideChatPanel: notBuiltPort(
    'side chats',
    createStore((): SideChatPanel => ({ entry: null })),
  ),
  useThreadMediaCount: notBuiltPort('media of a thread', () => 0),
  isWorkspaceBoundClient: () => false,
  useBoundWorkspaceId: () => undefined,
  useActiveWorkspaceId: () => undefined,
  messageLinks: notBuiltPort('markdown', null),
}

export function fillStatePorts(filled: Partial<StatePorts>): void {
  Object.assign(ports, filled)
}

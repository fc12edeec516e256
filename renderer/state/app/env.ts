import type { FollowUpQueue } from '../../contracts/records/threads/runtimeEvent.ts'
import type { RuntimeItem } from '../conversation/items/types.ts'
import type { DraftContent } from '../drafts/draftContent.ts'
import type { AppNotices } from './notices.ts'

export type DraftOwnerKind = 'project' | 'thread'

/**
 * The functions of the draft store that the application store calls. Drafts (unsent text) survive a reload.
 */
export type ComposerDrafts = {
  load: (kind: DraftOwnerKind) => Record<string, DraftContent>
  save: (kind: DraftOwnerKind, ownerId: string, content: DraftContent) => void
  /**
   * Removes the draft's text. Keeps an agent and model that the user has selected for it, unless `force` is
   * set.
   */
  remove: (kind: DraftOwnerKind, ownerId: string, force?: boolean) => void
  refresh: (kind: DraftOwnerKind, ownerId: string) => void
  catchUp: (kind: DraftOwnerKind, ownerId: string) => boolean
}

export type PathCaseOptions = { caseInsensitivePosix: boolean }

/** Everything outside its own state that the application store depends on. Tests pass their own. */
export type AppEnv = {
  /** Milliseconds since the epoch. */
  now: () => number
  newId: () => string
  pathCaseOptions: () => PathCaseOptions
  /**
   * Whether this client stores projects and threads itself, as in a browser. Otherwise a host stores them.
   */
  isBrowserHost: () => boolean
  /**
   * Whether the window takes over the main window's panes every time it reads the stored state, because it
   * doesn't store any of its own.
   */
  followsMainView?: () => boolean
  /**
   * Whether the window shows a single thread, which may not exist yet. It then never restores the main
   * window's panes.
   */
  showsOneThread?: () => boolean
  reportFailure: (error: unknown) => void
  /** Returns the store that persists drafts. Null outside a window, as in some tests. */
  composerDrafts: () => ComposerDrafts | null
  setFollowUpQueue: (threadId: string, queue: FollowUpQueue | null) => void
  /**
   * Marks an agent's calls to other agents as ended if they still appear to be running. Returns null if there
   * are none.
   */
  settleStaleSubAgents: (
    threadId: string,
    items: Record<string, RuntimeItem>,
    options: { force: true },
  ) => Record<string, RuntimeItem> | null
  notices: AppNotices
}

import type { FollowUpQueue } from '../../contracts/records/threads/runtimeEvent.ts'
import type { RuntimeItem } from '../conversation/items/types.ts'
import type { DraftContent } from '../drafts/draftContent.ts'
import type { AppNotices } from './notices.ts'

export type DraftOwnerKind = 'project' | 'thread'

/** What the slices need of the store that keeps unsent text across reloads. */
export type ComposerDrafts = {
  load: (kind: DraftOwnerKind) => Record<string, DraftContent>
  save: (kind: DraftOwnerKind, ownerId: string, content: DraftContent) => void
  /** Keeps the record of a draft with a saved selection, unless forced. */
  remove: (kind: DraftOwnerKind, ownerId: string, force?: boolean) => void
  refresh: (kind: DraftOwnerKind, ownerId: string) => void
  catchUp: (kind: DraftOwnerKind, ownerId: string) => boolean
}

export type PathCaseOptions = { caseInsensitivePosix: boolean }

/** Everything the application store does or asks outside its own state. Tests hand in their own. */
export type AppEnv = {
  /** Milliseconds since the epoch. */
  now: () => number
  newId: () => string
  pathCaseOptions: () => PathCaseOptions
  /** A browser client stores projects and threads itself; everywhere else a host keeps them. */
  isBrowserHost: () => boolean
  /** The window shows nothing of its own choice: each reading of the record takes the main window's view. */
  followsMainView?: () => boolean
  /** The window is for one thread, which may not be there yet. The main window's panes are never on its screen. */
  showsOneThread?: () => boolean
  reportFailure: (error: unknown) => void
  /** None outside a window. */
  composerDrafts: () => ComposerDrafts | null
  setFollowUpQueue: (threadId: string, queue: FollowUpQueue | null) => void
  /** Ends the calls to other agents that still run; none when nothing ran. */
  settleStaleSubAgents: (
    threadId: string,
    items: Record<string, RuntimeItem>,
    options: { force: true },
  ) => Record<string, RuntimeItem> | null
  notices: AppNotices
}

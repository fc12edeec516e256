import { readStoredJson, readStoredText, writeStoredJson } from '../../contracts/settings/storedValues.ts'
import { readPersistedState } from './mirrorStoreToLocalStorage.ts'
import type { GitReviewContext, PanelLayoutRecord, ThreadListLayout, ThreadSortMode } from './panelState.ts'

export const PANEL_LAYOUT_KEY = 'quorvane-panel'
const OLD_GIT_CONTEXT_KEY = 'quorvane-git-panel-context'
const OLD_DRAWER_WIDTH_KEY = 'quorvane-browser-drawer-width'
const VERSION = 1

const DRAWER_WIDTH = { least: 420, most: 1400, initial: 640 }
const TOOL_RAIL_OFFSET = 56

export function clampDrawerWidth(width: unknown): number {
  if (!isFiniteNumber(width)) return DRAWER_WIDTH.initial
  return Math.min(Math.max(Math.round(width), DRAWER_WIDTH.least), DRAWER_WIDTH.most)
}

export function normalizeToolRailOffset(offset: unknown): number {
  return isFiniteNumber(offset) ? Math.max(Math.round(offset), 0) : TOOL_RAIL_OFFSET
}

/** Reads the layout saved in this browser, in the format of any version. */
export function readPanelLayout(): PanelLayoutRecord {
  const record = readPersistedState(PANEL_LAYOUT_KEY)
  const isCurrent = typeof record?.version === 'number' && record.version >= VERSION
  // Earlier versions saved a value that the user never chose, because panels couldn't follow the thread yet.
  // So ignore that value.
  const rightPanelFollowsThread = isCurrent ? record.rightPanelFollowsThread !== false : true
  if (record && (record.version !== VERSION || record.rightPanelFollowsThread !== rightPanelFollowsThread)) {
    writeStoredJson(PANEL_LAYOUT_KEY, { ...record, version: VERSION, rightPanelFollowsThread })
  }
  return {
    gitReviewContext: readGitContext(record ? record.gitReviewContext : readStoredJson(OLD_GIT_CONTEXT_KEY)),
    browserOverlayDrawerWidth: clampDrawerWidth(record?.browserOverlayDrawerWidth ?? readOldDrawerWidth()),
    rightPanelFollowsThread,
    threadToolRailOffset: normalizeToolRailOffset(record?.threadToolRailOffset),
    threadSortMode: oneOf<ThreadSortMode>(['updated', 'created', 'manual'], record?.threadSortMode),
    threadListLayout: oneOf<ThreadListLayout>(['flat', 'grouped'], record?.threadListLayout),
  }
}

/**
 * Returns a selector for the record to store. While git review shows the same folder, the selector returns
 * the same `gitReviewContext` object, because a new one would count as a change and be written again.
 */
export function createPanelLayoutSelector(): (layout: PanelLayoutRecord) => Record<string, unknown> {
  let gitReviewContext: GitReviewContext | null = null
  return (layout) => {
    const { gitReviewContext: shown } = layout
    if (
      shown?.projectId !== gitReviewContext?.projectId ||
      shown?.worktreePath !== gitReviewContext?.worktreePath
    ) {
      gitReviewContext = readGitContext(shown)
    }
    return {
      version: VERSION,
      gitReviewContext,
      browserOverlayDrawerWidth: layout.browserOverlayDrawerWidth,
      rightPanelFollowsThread: layout.rightPanelFollowsThread,
      threadToolRailOffset: layout.threadToolRailOffset,
      threadSortMode: layout.threadSortMode,
      threadListLayout: layout.threadListLayout,
    }
  }
}

/**
 * Reads which folder the git review shows. Drops the composer that requested the review, because it no longer
 * exists after a reload.
 */
function readGitContext(stored: unknown): GitReviewContext | null {
  const { projectId, worktreePath } = (stored ?? {}) as Partial<Record<keyof GitReviewContext, unknown>>
  if (typeof projectId !== 'string' || !projectId) return null
  return { projectId, ...(typeof worktreePath === 'string' && worktreePath && { worktreePath }) }
}

function readOldDrawerWidth(): number | undefined {
  const width = Number.parseInt(readStoredText(OLD_DRAWER_WIDTH_KEY) ?? '', 10)
  return Number.isNaN(width) ? undefined : width
}

/** Returns the stored value. If this version doesn't know it, returns the first of `values`. */
function oneOf<Value extends string>(values: [Value, ...Value[]], stored: unknown): Value {
  return values.find((value) => value === stored) ?? values[0]
}

function isFiniteNumber(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value)
}

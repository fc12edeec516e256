/*
 * Declares the calls that control the embedded browser: its tabs, tab groups, history, bookmarks,
 * downloads, saved passwords and data import. Most payloads start from the id of a tab, a group or
 * a credential and add what the action needs. The rows have no `args`, so a caller passes the
 * payload as one object, or nothing if the row has no payload. Results are declared with
 * `unchecked` or not at all, so the descriptors validate what is sent but not what comes back.
 */
import * as z from 'zod'
import { bytes, count, flag, lazy, nonEmpty, text } from '../../kit.ts'
import {
  type BrowserCredential,
  BrowserDeviceEmulationSchema,
  type BrowserDownload,
  type BrowserHistoryEntry,
  type BrowserImportResult,
  type BrowserImportSource,
  BrowserInternalPageSchema,
  type BrowserPickerOutcome,
  type BrowserState,
  type BrowserTab,
  BrowserTabGroupColorSchema,
  browserZoomFactor,
} from '../../records/hosts/browser.ts'
import { defineProcedureGroup, unchecked } from '../define.ts'

/** Size limit of a PDF that only the client has. It is sent to the desktop shell in a single call. */
export const CLIENT_PDF_PREVIEW_MAX_BYTES = 64 * 1024 * 1024

/**
 * These three bases differ in the name of their id, so the id of a group under `groupId` can't
 * pass for a tab: a payload without `tabId` is refused.
 */
const onTab = lazy(() => z.object({ tabId: nonEmpty }))
const onGroup = lazy(() => z.object({ groupId: nonEmpty }))
const onCredential = lazy(() => z.object({ id: nonEmpty }))

/**
 * Describes failure as a value: a caller has to look at `ok`, because a resolved promise alone
 * doesn't mean that the action succeeded.
 */
type Outcome = { ok: boolean; error?: string }

/** The embedded browser belongs to the host, which reports every change as an event. */
export const browserProcedures = defineProcedureGroup('main-local', {
  browserGetState: { result: unchecked<BrowserState>() },
  browserExtractToWindow: {},
  browserInjectToMain: {},

  browserCreateTab: {
    // Each member may be missing, but the object may not: `browserCreateTab({})` is valid, whereas
    // a call without an argument fails validation.
    payload: () => z.object({ url: text.optional(), activate: flag.optional(), reveal: flag.optional() }),
    result: unchecked<BrowserTab>(),
  },
  browserPreviewClientPdf: {
    // The limit is inclusive: 67,108,864 bytes pass and one more is refused. The check is part of
    // the payload schema, so `parseArgs` throws before a payload exists that could be sent.
    payload: () =>
      z.object({
        data: bytes.refine(
          (data) => data.byteLength <= CLIENT_PDF_PREVIEW_MAX_BYTES,
          'The document is too large to preview',
        ),
      }),
  },
  browserOpenInternalPage: { payload: () => z.object({ page: BrowserInternalPageSchema }) },
  browserCloseTab: { payload: onTab },
  browserActivateTab: { payload: onTab },
  browserMoveTab: {
    // `tabId` is the tab to move, and `position` is relative to `targetTabId`. There is no numeric
    // index that could go stale when other tabs open or close.
    payload: () => onTab.extend({ targetTabId: nonEmpty, position: z.enum(['before', 'after']) }),
  },
  browserAttachWebContents: { payload: () => onTab.extend({ webContentsId: count }) },

  browserNavigate: { payload: () => onTab.extend({ url: nonEmpty }) },
  browserBack: { payload: onTab },
  browserForward: { payload: onTab },
  browserReload: { payload: onTab },
  browserHardReload: { payload: onTab },
  browserToggleDevTools: { payload: onTab },
  browserPrint: { payload: onTab, result: unchecked<Outcome>() },
  browserClearHistory: { payload: onTab },
  browserClearCookies: { payload: onTab },
  browserClearCache: { payload: onTab },
  browserCopyScreenshot: { payload: onTab, result: unchecked<Outcome>() },
  browserCapturePreview: { payload: onTab, result: unchecked<{ dataUrl: string | null }>() },
  browserSetZoomFactor: { payload: () => onTab.extend({ zoomFactor: browserZoomFactor }) },
  browserSetDeviceEmulation: {
    /** Null ends the emulation of a device. */
    payload: () => onTab.extend({ emulation: BrowserDeviceEmulationSchema.nullable() }),
  },
  browserFindInPage: {
    // The three flags have no defaults, so a caller must pass each of them with every search,
    // including `findNext`.
    payload: () => onTab.extend({ text: nonEmpty, forward: flag, findNext: flag, matchCase: flag }),
  },
  browserStopFindInPage: {
    payload: () => onTab.extend({ action: z.enum(['clearSelection', 'keepSelection', 'activateSelection']) }),
  },
  browserStartPicker: {
    // The picker is started for one tab and one thread, but `browserCancelPicker` takes no
    // arguments and so can't say which picker it means.
    payload: () => onTab.extend({ threadId: nonEmpty }),
    result: unchecked<BrowserPickerOutcome>(),
  },
  browserCancelPicker: {},

  browserSetGroupCollapsed: { payload: () => onGroup.extend({ collapsed: flag }) },
  browserRenameGroup: { payload: () => onGroup.extend({ title: text }) },
  browserSetGroupColor: { payload: () => onGroup.extend({ color: BrowserTabGroupColorSchema }) },
  browserUngroupGroup: { payload: onGroup },
  browserCloseGroup: { payload: onGroup },
  browserNewTabInGroup: { payload: onGroup },

  browserSuggest: {
    payload: () => z.object({ query: text }),
    result: unchecked<{ history: BrowserHistoryEntry[]; suggestions: string[] }>(),
  },
  browserRecentHistory: {
    // Whole numbers from 1 to 50 pass. Others, such as 0 or 51, are refused rather than moved into
    // the range.
    payload: () => z.object({ limit: z.int().min(1).max(50) }),
    result: unchecked<BrowserHistoryEntry[]>(),
  },
  browserAddBookmark: {
    // The title may be empty, but the URL may not, because `browserRemoveBookmark` identifies a
    // bookmark by its URL alone.
    payload: () => z.object({ url: nonEmpty, title: text, faviconUrl: text.optional() }),
  },
  browserRemoveBookmark: { payload: () => z.object({ url: nonEmpty }) },
  browserSetBookmarkBarVisible: { payload: () => z.object({ visible: flag }) },

  browserGetDownloads: { result: unchecked<BrowserDownload[]>() },
  browserDownloadAction: {
    // One call serves all actions, so a new one must be added to this list before `parseArgs` lets
    // it through.
    payload: () =>
      z.object({
        id: nonEmpty,
        action: z.enum(['pause', 'resume', 'cancel', 'remove', 'open', 'show-in-folder']),
      }),
  },

  browserListCredentials: { result: unchecked<BrowserCredential[]>() },
  browserGetCredentialPassword: { payload: onCredential, result: unchecked<{ password: string }>() },
  browserUpsertCredential: {
    // `id`, `updatedAt` and `replaces` are optional, so a new entry needs just the origin, name
    // and password. To withhold consent, leave `replaces` out: the literal accepts true, and false
    // fails validation.
    payload: () =>
      z.object({
        id: text.optional(),
        origin: nonEmpty,
        username: text,
        password: text,
        /**
         * Time of the last change to the edited password, as the client read it. Detects changes from
         * elsewhere.
         */
        updatedAt: z.number().optional(),
        /**
         * Set once the user has agreed to replace another saved password. Otherwise the call fails with
         * `PASSWORD_SAVED_CODE` instead of replacing it.
         */
        replaces: z.literal(true).optional(),
      }),
  },
  browserDeleteCredential: { payload: onCredential },
  browserListImportSources: { result: unchecked<BrowserImportSource[]>() },
  browserImportData: {
    // All flags must be present, and at least one of `passwords` and `cookies` must be true. With
    // both false, the call fails with the message below instead of starting an import that has
    // nothing to do.
    payload: () =>
      z
        .object({ sourceId: nonEmpty, passwords: flag, cookies: flag, acknowledgeProtectedData: flag })
        .refine(({ passwords, cookies }) => passwords || cookies, 'Select at least one browser data type'),
    result: unchecked<BrowserImportResult>(),
  },
})

import * as z from 'zod'
import { count, flag, lazy, nonEmpty, text } from '../../kit.ts'

/*
 * The state of the embedded browser. The host manages the browser, and windows only show a copy of this
 * state.
 */

export const BrowserDeviceEmulationSchema = lazy(() =>
  z.object({
    width: z.int().min(240).max(7680),
    height: z.int().min(240).max(7680),
    deviceScaleFactor: z.number().min(0.5).max(4),
    scale: z.number().min(0.25).max(2),
    mobile: flag,
    touch: flag,
    preset: text.optional(),
  }),
)
export type BrowserDeviceEmulation = z.infer<typeof BrowserDeviceEmulationSchema>

export const browserZoomFactor = lazy(() => z.number().min(0.25).max(5))

/** Pages of the client itself that a tab can show instead of a web page. */
export const BrowserInternalPageSchema = lazy(() => z.enum(['downloads', 'passwords']))
export type BrowserInternalPage = z.infer<typeof BrowserInternalPageSchema>

export const BrowserTabSchema = lazy(() =>
  z.object({
    tabId: text,
    url: text,
    title: text,
    faviconUrl: text.optional(),
    loading: flag,
    canGoBack: flag,
    canGoForward: flag,
    devToolsOpen: flag.optional(),
    internalPage: BrowserInternalPageSchema.optional(),
    zoomFactor: browserZoomFactor.optional(),
    deviceEmulation: BrowserDeviceEmulationSchema.optional(),
    groupId: text.optional(),
  }),
)
export type BrowserTab = z.infer<typeof BrowserTabSchema>

export const BROWSER_TAB_GROUP_COLORS = [
  'purple',
  'blue',
  'green',
  'red',
  'yellow',
  'cyan',
  'orange',
  'gray',
] as const
export const BrowserTabGroupColorSchema = lazy(() => z.enum(BROWSER_TAB_GROUP_COLORS))
export type BrowserTabGroupColor = z.infer<typeof BrowserTabGroupColorSchema>

export const BrowserTabGroupSchema = lazy(() =>
  z.object({
    id: text,
    title: text,
    color: BrowserTabGroupColorSchema,
    collapsed: flag,
    /** The thread to which the group of tabs belongs. */
    threadId: text.optional(),
  }),
)
export type BrowserTabGroup = z.infer<typeof BrowserTabGroupSchema>

export const BrowserBookmarkSchema = lazy(() =>
  z.object({ url: text, title: text, faviconUrl: text.optional(), createdAt: z.number() }),
)
export type BrowserBookmark = z.infer<typeof BrowserBookmarkSchema>

export const BrowserStateSchema = lazy(() =>
  z.object({
    tabs: z.array(BrowserTabSchema),
    activeTabId: text.nullable(),
    /** Whether the browser is in a separate window. */
    extracted: flag.optional(),
    bookmarks: z.array(BrowserBookmarkSchema).optional(),
    bookmarkBarVisible: flag.optional(),
    groups: z.array(BrowserTabGroupSchema).optional(),
  }),
)
export type BrowserState = z.infer<typeof BrowserStateSchema>

/** `activeMatchOrdinal` counts from 1; 0 means that no match is current. */
export const BrowserFindResultSchema = lazy(() =>
  z.object({
    tabId: text,
    requestId: z.int(),
    activeMatchOrdinal: count,
    matches: count,
    finalUpdate: flag,
  }),
)
export type BrowserFindResult = z.infer<typeof BrowserFindResultSchema>

export const BrowserDownloadSchema = lazy(() =>
  z.object({
    id: text,
    filename: text,
    url: text,
    mimeType: text,
    state: z.enum(['progressing', 'paused', 'completed', 'cancelled', 'interrupted']),
    receivedBytes: count,
    totalBytes: count,
    startTime: z.number(),
    endTime: z.number().optional(),
    canResume: flag,
  }),
)
export type BrowserDownload = z.infer<typeof BrowserDownloadSchema>

/** A saved login without its password, which the client requests separately. */
export const BrowserCredentialSchema = lazy(() =>
  z.object({
    id: text,
    origin: text,
    username: text,
    createdAt: z.number(),
    updatedAt: z.number(),
    source: text.optional(),
  }),
)
export type BrowserCredential = z.infer<typeof BrowserCredentialSchema>

const elementRect = () => z.object({ x: z.number(), y: z.number(), width: z.number(), height: z.number() })

export const BrowserPickedElementSchema = lazy(() =>
  z.object({
    tabId: text,
    selector: text,
    rect: elementRect(),
    dpr: z.number(),
    url: text,
    title: text,
  }),
)
export type BrowserPickedElement = z.infer<typeof BrowserPickedElementSchema>

/** The result of picking an element on a page. The attachment is an image of the element. */
export const BrowserPickerOutcomeSchema = lazy(() =>
  z.object({
    ok: flag,
    cancelled: flag.optional(),
    attachmentPath: text.optional(),
    attachmentName: text.optional(),
    mimeType: text.optional(),
    selector: text.optional(),
    sourceUrl: text.optional(),
    rect: elementRect().optional(),
    error: text.optional(),
  }),
)
export type BrowserPickerOutcome = z.infer<typeof BrowserPickerOutcomeSchema>

/** Another browser on this machine from which passwords and cookies can be imported. */
export const BrowserImportSourceSchema = lazy(() =>
  z.object({
    id: text,
    browser: z.enum(['chrome', 'edge', 'brave', 'chromium']),
    browserLabel: text,
    profileLabel: text,
    supportsPasswords: flag,
    supportsCookies: flag,
    /** Whether the browser has encrypted some of its data so that this app can't import it. */
    hasAppBoundData: flag,
  }),
)
export type BrowserImportSource = z.infer<typeof BrowserImportSourceSchema>

export const BrowserImportResultSchema = lazy(() =>
  z.object({
    passwordsImported: count,
    cookiesImported: count,
    passwordsSkipped: count,
    cookiesSkipped: count,
    protectedItemsSkipped: count,
    errors: z.array(text),
  }),
)
export type BrowserImportResult = z.infer<typeof BrowserImportResultSchema>

export type BrowserHistoryEntry = { url: string; title: string }

/** Events that a host sends about its browser while a window is listening. */
export const BrowserEventSchema = lazy(() =>
  z.discriminatedUnion('type', [
    z.object({ type: z.literal('state'), state: BrowserStateSchema }),
    z.object({ type: z.literal('tab-updated'), tab: BrowserTabSchema }),
    z.object({ type: z.literal('tab-attention'), tabId: text }),
    z.object({ type: z.literal('find-open-requested'), tabId: text }),
    z.object({ type: z.literal('find-result'), result: BrowserFindResultSchema }),
    z.object({ type: z.literal('download-updated'), download: BrowserDownloadSchema }),
    z.object({ type: z.literal('download-removed'), downloadId: text }),
    z.object({ type: z.literal('credentials-updated') }),
    z.object({ type: z.literal('open-panel'), mode: text }),
    z.object({ type: z.literal('automation-active'), active: flag }),
    z.object({ type: z.literal('picker-cancelled') }),
    z.object({
      type: z.literal('usage-login-confirmation'),
      request: z.looseObject({ requestId: nonEmpty, providerLabel: text }),
    }),
    z.object({ type: z.literal('usage-login-confirmation-closed'), requestId: text }),
    z.object({
      type: z.literal('usage-login-device-code'),
      deviceCode: z.object({ providerId: text, providerLabel: text, code: text }),
    }),
    z.object({ type: z.literal('usage-login-device-code-cleared'), providerId: text }),
  ]),
)
export type BrowserEvent = z.infer<typeof BrowserEventSchema>

import { create } from 'zustand'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import type {
  BrowserBookmark,
  BrowserState,
  BrowserTab,
  BrowserTabGroup,
} from '../../contracts/records/hosts/browser.ts'
import { quiet } from '../../state/app/quiet.ts'
import {
  addPendingTabEdit,
  applyPendingBrowserTabEdits,
  forgetPendingTabEdits,
  type BrowserTabEdit,
  type PendingTabEdit,
} from './pendingTabEdits.ts'

/** A tab that was chosen here before its host knows. */
interface ActivationIntent {
  tabId: string
  token: string
  previousTabId: string | null
  isDispatched: boolean
}
/** An element of a page, with its picture on this machine. */
export interface BrowserPickCapture {
  attachmentPath: string
  attachmentName: string
  mimeType: string
  selector: string
  sourceUrl: string
  /** Just below the element, in window coordinates. */
  anchorX?: number
  anchorY?: number
}

interface BrowserTabsState {
  /** As the user sees them; `residentTabs` are the host's own. */
  tabs: readonly BrowserTab[]
  residentTabs: readonly BrowserTab[]
  groups: readonly BrowserTabGroup[]
  activeTabId: string | null
  hostActiveTabId: string | null
  /** The present owner has reported. */
  initialized: boolean
  selectionRevision: number
  /** Raised when another host, or a new connection to it, owns the browser. */
  ownerRevision: number
  activationIntent: ActivationIntent | null
  /** The browser lives in a window of its own. */
  extracted: boolean
  bookmarks: readonly BrowserBookmark[]
  bookmarkBarVisible: boolean
  pickerActive: boolean
  attentionTabId: string | null
  /** An agent is using the browser. */
  automationActive: boolean
  /** An element that the user picked, on its way into the composer. */
  pendingPickerAttachment: BrowserPickCapture | null
  usageLoginConfirmation: { requestId: string; providerLabel: string } | null
  usageLoginDeviceCode: { providerId: string; providerLabel: string; code: string } | null
}

interface BrowserTabsActions {
  resetOwner: () => void
  /** Takes in a report of the host. */
  setState: (report: BrowserState) => void
  upsertTab: (tab: BrowserTab) => void
  setActive: (tabId: string) => void
  /** Shows a tab at once. Answers the token by which the host's call is settled. */
  beginActivation: (tabId: string) => string
  markActivationDispatched: (token: string) => boolean
  settleActivation: (token: string, hasSucceeded: boolean) => void
  setPickerActive: (isActive: boolean) => void
  setAttention: (tabId: string | null) => void
  setAutomationActive: (isActive: boolean) => void
  setPendingPickerAttachment: (attachment: BrowserPickCapture | null) => void
  setUsageLoginConfirmation: (confirmation: BrowserTabsState['usageLoginConfirmation']) => void
  clearUsageLoginConfirmation: (requestId: string) => void
  setUsageLoginDeviceCode: (deviceCode: BrowserTabsState['usageLoginDeviceCode']) => void
  clearUsageLoginDeviceCode: (providerId: string) => void
}

/** Of the present owner; nothing of the state belongs to one that is gone. */
const noBrowser = {
  tabs: [],
  residentTabs: [],
  groups: [],
  activeTabId: null,
  hostActiveTabId: null,
  initialized: false,
  activationIntent: null,
  bookmarks: [],
  bookmarkBarVisible: false,
} satisfies Partial<BrowserTabsState>

/** What the owner reported last, to lay edits over when one of them fails. */
let lastReport: BrowserState | undefined

/**
 * The embedded browser of a host, as it last reported it, with what the user did since laid over it: the tab strip must
 * not wait for the host, nor jump back while it catches up.
 */
export const useBrowserTabsStore = create<BrowserTabsState & BrowserTabsActions>()(
  quiet((set, get) => ({
    ...noBrowser,
    selectionRevision: 0,
    ownerRevision: 0,
    extracted: false,
    pickerActive: false,
    attentionTabId: null,
    automationActive: false,
    pendingPickerAttachment: null,
    usageLoginConfirmation: null,
    usageLoginDeviceCode: null,

    resetOwner: () => {
      forgetPendingTabEdits()
      lastReport = undefined
      set(({ ownerRevision }) => ({ ...noBrowser, ownerRevision: ownerRevision + 1 }))
    },
    setState: (report) => {
      lastReport = report
      set((state) => show(state, report, true))
    },
    upsertTab: (tab) => {
      const { residentTabs, setState } = get()
      const index = residentTabs.findIndex(({ tabId }) => tabId === tab.tabId)
      const tabs = index < 0 ? [...residentTabs, tab] : residentTabs.with(index, tab)
      setState({ activeTabId: null, ...lastReport, tabs })
    },
    setActive: (activeTabId) => set({ activeTabId }),

    beginActivation: (tabId) => {
      const token = crypto.randomUUID()
      set(({ activeTabId, activationIntent, selectionRevision }) => ({
        activeTabId: tabId,
        selectionRevision: selectionRevision + 1,
        activationIntent: {
          tabId,
          token,
          previousTabId: activationIntent ? activationIntent.previousTabId : activeTabId,
          isDispatched: false,
        },
      }))
      return token
    },
    markActivationDispatched: (token) => {
      const { activationIntent: intent } = get()
      if (intent?.token !== token) return false
      set({ activationIntent: { ...intent, isDispatched: true } })
      return true
    },
    settleActivation: (token, hasSucceeded) => {
      const { activationIntent: intent, hostActiveTabId, residentTabs } = get()
      if (intent?.token !== token) return
      if (!hasSucceeded) {
        const previous = hostActiveTabId ?? intent.previousTabId
        const state = { tabs: [...residentTabs], activeTabId: previous }
        const { activeTabId } = applyPendingBrowserTabEdits(state, false)
        set({ activationIntent: null, activeTabId })
      } else if (hostActiveTabId === intent.tabId) set({ activationIntent: null })
      // Else the host's next report ends it.
    },

    setPickerActive: (pickerActive) => set({ pickerActive }),
    setAttention: (attentionTabId) => set({ attentionTabId }),
    setAutomationActive: (automationActive) => set({ automationActive }),
    setPendingPickerAttachment: (pendingPickerAttachment) => set({ pendingPickerAttachment }),
    setUsageLoginConfirmation: (usageLoginConfirmation) => set({ usageLoginConfirmation }),
    clearUsageLoginConfirmation: (requestId) =>
      set(({ usageLoginConfirmation: shown }) =>
        shown?.requestId === requestId ? { usageLoginConfirmation: null } : {},
      ),
    setUsageLoginDeviceCode: (usageLoginDeviceCode) => set({ usageLoginDeviceCode }),
    clearUsageLoginDeviceCode: (providerId) =>
      set(({ usageLoginDeviceCode: shown }) =>
        shown?.providerId === providerId ? { usageLoginDeviceCode: null } : {},
      ),
  })),
)

/** Shows a change before the host has made it. Whoever sends it tells the answer how that went. */
export function beginBrowserTabEdit(edit: BrowserTabEdit): PendingTabEdit {
  return addPendingTabEdit(edit, () => {
    const report = lastReport
    if (report) useBrowserTabsStore.setState((state) => show(state, report, false))
  })
}

/** Keeps an action on the browser of one owner from joining the same action on another's. */
export function browserActionOwnerKey(actionKey: string, ownerRevision: number): string {
  return `${actionKey}:owner:${ownerRevision}`
}

/** Parts that say the same stay the same objects. */
function show(state: BrowserTabsState, report: BrowserState, isReport: boolean): Partial<BrowserTabsState> {
  const shown = applyPendingBrowserTabEdits(report, isReport)
  const { activationIntent: intent } = state
  const isOpen = shown.tabs.some(({ tabId }) => tabId === intent?.tabId)
  const isConfirmed = intent?.isDispatched === true && report.activeTabId === intent.tabId
  const activationIntent = isOpen && !isConfirmed ? intent : null
  const keep = <Value>(held: Value, next: Value): Value => (isSameData(held, next) ? held : next)
  return {
    tabs: keep(state.tabs, shown.tabs),
    residentTabs: keep(state.residentTabs, report.tabs),
    groups: keep(state.groups, shown.groups ?? []),
    bookmarks: keep(state.bookmarks, shown.bookmarks ?? []),
    bookmarkBarVisible: shown.bookmarkBarVisible === true,
    extracted: shown.extracted === true,
    hostActiveTabId: report.activeTabId,
    activationIntent,
    activeTabId: activationIntent?.tabId ?? shown.activeTabId,
    initialized: true,
  }
}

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

/** A tab that the user has selected, before the host has confirmed it. */
interface ActivationIntent {
  tabId: string
  token: string
  previousTabId: string | null
  isDispatched: boolean
}
/** An element that the user picked on a page. Its image is a file on this machine. */
export interface BrowserPickCapture {
  attachmentPath: string
  attachmentName: string
  mimeType: string
  selector: string
  sourceUrl: string
  /** Where to open the menu of threads: just below the picked element, in the window's coordinates. */
  anchorX?: number
  anchorY?: number
}

interface BrowserTabsState {
  /**
   * The tabs that the user sees, with changes that the host hasn't confirmed yet. `residentTabs` are the tabs
   * as the host last reported them.
   */
  tabs: readonly BrowserTab[]
  residentTabs: readonly BrowserTab[]
  groups: readonly BrowserTabGroup[]
  activeTabId: string | null
  hostActiveTabId: string | null
  /** Whether the current host has reported its state. */
  initialized: boolean
  selectionRevision: number
  /**
   * Incremented when the window switches to the browser of another host, but not when it only reconnects.
   * Pending actions with an older number are for the previous browser.
   */
  ownerRevision: number
  activationIntent: ActivationIntent | null
  /** Whether the browser is shown in its own window. */
  extracted: boolean
  bookmarks: readonly BrowserBookmark[]
  bookmarkBarVisible: boolean
  pickerActive: boolean
  attentionTabId: string | null
  /** Whether an agent is using the browser. */
  automationActive: boolean
  /** An element picked on a web page, for which the user must still choose a thread. */
  pendingPickerAttachment: BrowserPickCapture | null
  usageLoginConfirmation: { requestId: string; providerLabel: string } | null
  usageLoginDeviceCode: { providerId: string; providerLabel: string; code: string } | null
}

interface BrowserTabsActions {
  resetOwner: () => void
  /** Stores the state reported by the host. */
  setState: (report: BrowserState) => void
  upsertTab: (tab: BrowserTab) => void
  setActive: (tabId: string) => void
  /**
   * Shows a tab immediately, before the host has activated it. Returns a token to pass to `settleActivation`
   * once the host has answered.
   */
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

/**
 * The state before a host has reported its browser. Also used to remove everything about the previous host.
 */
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

/** The last report of the host. Pending edits are applied to it again when one of them fails. */
let lastReport: BrowserState | undefined

/**
 * The state of a host's browser, with the user's latest actions already applied. This way, the tab strip
 * responds immediately, and doesn't jump back while the host catches up.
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
      // If the host hasn't reported the new tab as active yet, keep showing it as active until it does.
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

/**
 * Shows a change to the tabs before the host has applied it. The caller must then report on the returned
 * object whether the host succeeded.
 */
export function beginBrowserTabEdit(edit: BrowserTabEdit): PendingTabEdit {
  return addPendingTabEdit(edit, () => {
    const report = lastReport
    if (report) useBrowserTabsStore.setState((state) => show(state, report, false))
  })
}

/**
 * Adds `ownerRevision` to an action's key, so that the action isn't merged with the same one on another host.
 */
export function browserActionOwnerKey(actionKey: string, ownerRevision: number): string {
  return `${actionKey}:owner:${ownerRevision}`
}

/**
 * Returns the new visible state. Parts that haven't changed keep their previous objects, so that components
 * don't render again.
 */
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

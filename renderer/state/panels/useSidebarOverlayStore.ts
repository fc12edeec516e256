import { create } from 'zustand'
import { readStoredFlag, writeStoredJson } from '../../contracts/settings/storedValues.ts'
import { mirrorStoreToLocalStorage, readPersistedState } from './mirrorStoreToLocalStorage.ts'
import { hasDesktopPreload } from '../../runtime/hostObjects.ts'
import { quiet } from '../app/quiet.ts'

type SidebarState = {
  isCollapsed: boolean
  /**
   * Whether the user has collapsed the sidebar. Doesn't change when a narrow window collapses it
   * automatically.
   */
  userCollapsed: boolean
  isAutoCollapsed: boolean
  /**
   * Whether the window has no room for the sidebar beside the content. An expanded sidebar then covers the
   * content.
   */
  isNarrow: boolean
  closingOverlay: boolean
  overlayReady: boolean
  /** The width of the app's area in the window, in pixels. */
  shellWidth: number
  /** Disables the animation of the sidebar's width for one frame. */
  skipTransition: boolean
}

type SidebarActions = {
  setCollapsed: (isCollapsed: boolean) => void
  setAutoCollapsed: (isCollapsed: boolean) => void
  setNarrow: (isNarrow: boolean) => void
  setClosingOverlay: (isClosing: boolean) => void
  setOverlayReady: (isReady: boolean) => void
  setShellWidth: (width: number) => void
  setSkipTransition: (skip: boolean) => void
}

const STORAGE_KEY = 'quorvane-sidebar-overlay'
const OLD_FLAG_KEY = 'quorvane-sidebar-collapsed'
const VERSION = 2
const CLOSING_MS = 200

export const useSidebarOverlayStore = create<SidebarState & SidebarActions>()(
  quiet((set) => {
    const isCollapsed = readCollapsed()
    return {
      isCollapsed,
      userCollapsed: isCollapsed,
      isAutoCollapsed: false,
      isNarrow: false,
      closingOverlay: false,
      overlayReady: false,
      shellWidth: 0,
      skipTransition: false,

      setCollapsed: (collapsed) =>
        set(({ isNarrow }) =>
          // In a narrow window, the user expands the sidebar only for a moment. So keep `userCollapsed`,
          // which applies again when the window gets wider.
          isNarrow
            ? { isCollapsed: collapsed, isAutoCollapsed: true }
            : { isCollapsed: collapsed, userCollapsed: collapsed, isAutoCollapsed: false },
        ),
      setAutoCollapsed: (collapsed) =>
        set((state) => {
          if (collapsed) return state.isCollapsed ? {} : { isCollapsed: true, isAutoCollapsed: true }
          return state.isAutoCollapsed ? { isCollapsed: state.userCollapsed, isAutoCollapsed: false } : {}
        }),
      setNarrow: (isNarrow) => set({ isNarrow }),
      setClosingOverlay: (closingOverlay) => set({ closingOverlay }),
      setOverlayReady: (overlayReady) => set({ overlayReady }),
      setShellWidth: (width) =>
        set(({ shellWidth }) => (Math.abs(width - shellWidth) < 0.5 ? {} : { shellWidth: width })),
      setSkipTransition: (skipTransition) => set({ skipTransition }),
    }
  }),
)

mirrorStoreToLocalStorage(useSidebarOverlayStore, STORAGE_KEY, ({ userCollapsed }) =>
  savedChoice(userCollapsed),
)

export function isSidebarOverlayOpen({ isCollapsed, isNarrow }: SidebarState): boolean {
  return !isCollapsed && isNarrow
}

export function isSidebarOverlayShown(state: SidebarState): boolean {
  return isSidebarOverlayOpen(state) || state.closingOverlay
}

export function expandSidebar(): void {
  useSidebarOverlayStore.getState().setCollapsed(false)
}

/**
 * Collapses the sidebar. If it covers the content, it fades out first, and then gets its collapsed width
 * without an animation.
 */
export function collapseSidebar(): void {
  const sidebar = useSidebarOverlayStore.getState()
  if (sidebar.closingOverlay) return
  if (!isSidebarOverlayOpen(sidebar)) return sidebar.setCollapsed(true)
  sidebar.setClosingOverlay(true)
  setTimeout(() => {
    sidebar.setSkipTransition(true)
    sidebar.setClosingOverlay(false)
    // If the window has become wider meanwhile, the sidebar is beside the content again and must stay there.
    if (isSidebarOverlayOpen(useSidebarOverlayStore.getState())) sidebar.setCollapsed(true)
    requestAnimationFrame(() => sidebar.setSkipTransition(false))
  }, CLOSING_MS)
}

export function toggleSidebar(): void {
  if (useSidebarOverlayStore.getState().isCollapsed) expandSidebar()
  else collapseSidebar()
}

function savedChoice(isCollapsed: boolean) {
  return { version: VERSION, isCollapsed }
}

/**
 * Whether the sidebar starts collapsed, as last stored. In a browser, a choice that an earlier version has
 * stored is ignored, and the sidebar starts expanded.
 */
function readCollapsed(): boolean {
  const record = readPersistedState(STORAGE_KEY)
  if (record?.version === VERSION) return record.isCollapsed === true
  const isCollapsed =
    hasDesktopPreload() &&
    (typeof record?.isCollapsed === 'boolean' ? record.isCollapsed : readStoredFlag(OLD_FLAG_KEY, false))
  if (record) writeStoredJson(STORAGE_KEY, savedChoice(isCollapsed))
  return isCollapsed
}

import { type ProjectLocation, projectLocationsEqual } from '../../contracts/records/projects/location.ts'
import {
  type BottomDockSlot,
  EMPTY_BOTTOM_PANEL_DOCKS,
  type MobileUtilityPage,
  type PanelState,
  type RightPanelTab,
  type SubAgentPanelContext,
} from './panelState.ts'

type Patch = Partial<PanelState>

/**
 * Whether two panel contexts are equal in these fields, or both null. A context says what a panel shows, such
 * as a folder.
 */
export function isSameContext<Context extends object>(
  a: Context | null,
  b: Context | null,
  fields: readonly (keyof Context)[],
): boolean {
  if (!a || !b) return a === b
  return fields.every((field) => a[field] === b[field])
}

/** Removes a tab from wherever it was dragged to, because its panel is closing. */
export function undock(state: PanelState, tab: RightPanelTab): Patch {
  return {
    ...undockFromBottom(state, tab),
    ...(state.rightPanelSplit?.tab === tab && { rightPanelSplit: null }),
  }
}

export function undockFromBottom({ bottomPanelDocks: docks }: PanelState, tab: RightPanelTab): Patch {
  if (!isDocked({ bottomPanelDocks: docks }, tab)) return {}
  return {
    bottomPanelDocks: {
      left: docks.left === tab ? null : docks.left,
      right: docks.right === tab ? null : docks.right,
    },
  }
}

export function dockAtBottom(state: PanelState, slot: BottomDockSlot, tab: RightPanelTab | null): Patch {
  const docks = state.bottomPanelDocks
  if (docks[slot] === tab) return {}
  const otherSlot = slot === 'left' ? 'right' : 'left'
  const other = tab !== null && docks[otherSlot] === tab ? null : docks[otherSlot]
  return { bottomPanelDocks: { ...EMPTY_BOTTOM_PANEL_DOCKS, [slot]: tab, [otherSlot]: other } }
}

export function isDocked(
  { bottomPanelDocks }: Pick<PanelState, 'bottomPanelDocks'>,
  tab: RightPanelTab,
): boolean {
  return bottomPanelDocks.left === tab || bottomPanelDocks.right === tab
}

/** Closes everything in the right panel. Tabs docked at the bottom stay open. */
export function closeAllPanels(state: PanelState): Patch {
  return {
    ...(!isDocked(state, 'git') && { gitReviewContext: null }),
    ...(!isDocked(state, 'files') && { filesPanelContext: null }),
    ...(!isDocked(state, 'browser') && { browserPanelOpen: false }),
    ...(!isDocked(state, 'usage') && { usagePanelOpen: false }),
    ...(!isDocked(state, 'notes') && { notesPanelOpen: false }),
    ...(!state.deviceWorkspaceDetached && { deviceWorkspaceThreadId: null }),
    portsPanelOpen: false,
    subAgentPanelOpen: false,
    sideChatPanelOpen: false,
    threadDocksPanelOpen: false,
    threadDocksReturnThreadId: null,
    threadDocksFocus: null,
    rightPanelSplit: null,
  }
}

export function showSubAgent(state: PanelState, context: SubAgentPanelContext | null): Patch {
  const held = state.subAgentPanelContext
  const isSame =
    isSameContext(held, context, ['threadId', 'parentItemId', 'returnToThreadInfo']) &&
    isSameFolder(held?.projectLocation ?? null, context?.projectLocation ?? null)
  if (!isSame) return { subAgentPanelContext: context, subAgentPanelOpen: context !== null }
  return context ? { subAgentPanelOpen: true } : {}
}

export function showDeviceWorkspace(state: PanelState, threadId: string | null): Patch {
  const patch: Patch = { deviceWorkspaceThreadId: threadId, deviceWorkspaceDetached: false }
  if (threadId !== null) return { ...patch, rightPanelTab: 'devices' }
  const isClosed = state.deviceWorkspaceThreadId === null && !state.deviceWorkspaceDetached
  return isClosed ? {} : { ...patch, pendingAdoptedDeviceSession: null, ...undock(state, 'devices') }
}

/**
 * Shows a page on a phone, where a wide window would show a panel. When the user leaves the page of CI runs,
 * this also closes the pull request from which the page was opened. Otherwise the pull request would cover
 * the next page. Only the back button returns to it.
 */
export function showPhonePage(state: PanelState, page: MobileUtilityPage | null): Patch {
  const leavesCiRuns = state.mobileUtilityPage === 'githubActions' && page !== 'githubActions'
  return {
    mobileUtilityPage: page,
    ...(leavesCiRuns && {
      githubActionsContext: null,
      pullRequestsOverlayOpen: false,
      prReviewContext: null,
    }),
  }
}

export function closePhonePage(state: PanelState): Patch {
  const page = state.mobileUtilityPage
  return {
    ...showPhonePage(state, null),
    ...(page === 'projectSettings' && noProjectSettings),
    ...(page === 'subagent' && { subAgentPanelContext: null, subAgentPanelOpen: false }),
  }
}

export const noProjectSettings = {
  projectSettingsId: null,
  projectSettingsSection: null,
  activeProjectSettingsSection: null,
} satisfies Patch

/**
 * Compares two folders, but not the paired hosts that they are on. Callers also compare the thread, and a
 * thread belongs to only one host.
 */
function isSameFolder(a: ProjectLocation | null, b: ProjectLocation | null): boolean {
  return a && b ? projectLocationsEqual(a, b) : a === b
}

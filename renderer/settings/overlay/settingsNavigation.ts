import { HOST_LEVEL_SECTIONS, isSettingsSectionId, type SettingsSectionId } from '../sections.ts'

/** A request by another part of the app to show a section or row of the settings. */
export type SettingsRequest = {
  section: string | null
  anchor: string | null
  machineId: string | null
  /**
   * How many times the user can go back inside the settings. Set when a phone restores the settings after
   * Back, Forward or a reload.
   */
  level?: number | null
}
/**
 * The settings row to scroll to and highlight. Each request needs a new object, so that the same row can be
 * highlighted twice.
 */
export type PendingAnchor = { id: string }
type ListScreen = 'root' | 'desktop'

export type SettingsNavigation = {
  section: SettingsSectionId
  anchor: PendingAnchor | undefined
  /** What a phone shows: one of its two lists, or a page. */
  screen: ListScreen | 'detail'
  /** Where the back button leads from a page. `main` closes the settings. */
  backTarget: ListScreen | 'main'
  desktopOrigin: 'root' | 'connections'
  hostMachineId: string
  crewsMachineId: string
  wasOpenedAtSection: boolean
}

const AT_START: SettingsNavigation = {
  section: 'general',
  anchor: undefined,
  screen: 'root',
  backTarget: 'root',
  desktopOrigin: 'root',
  hostMachineId: 'local',
  crewsMachineId: 'local',
  wasOpenedAtSection: false,
}

export function startNavigation(request: SettingsRequest): SettingsNavigation {
  const opened = applyRequest(AT_START, request)
  if (request.level) return opened === AT_START ? { ...opened, screen: 'desktop' } : opened
  return opened === AT_START ? opened : { ...opened, backTarget: 'main', wasOpenedAtSection: true }
}

export function applyRequest(
  state: SettingsNavigation,
  { section, anchor, machineId }: SettingsRequest,
): SettingsNavigation {
  if (section === null || !isSettingsSectionId(section)) return state
  const list = HOST_LEVEL_SECTIONS.has(section) ? 'desktop' : 'root'
  const opened = openSection(state, section, anchor ?? undefined, state.wasOpenedAtSection ? 'main' : list)
  return { ...(machineId ? chooseMachine(opened, machineId) : opened), wasOpenedAtSection: false }
}

export function openSection(
  state: SettingsNavigation,
  section: SettingsSectionId,
  anchor?: string,
  backTarget: SettingsNavigation['backTarget'] = 'root',
): SettingsNavigation {
  return { ...state, section, backTarget, screen: 'detail', anchor: anchor ? { id: anchor } : undefined }
}

/**
 * Selects the machine of the current page. The page of the crews has its own selection, because crews can
 * also belong to a WSL distribution.
 */
export function chooseMachine(state: SettingsNavigation, machineId: string): SettingsNavigation {
  return { ...state, [state.section === 'crews' ? 'crewsMachineId' : 'hostMachineId']: machineId }
}

/** Returns how many steps back are left inside the settings. */
export function levelOf(state: SettingsNavigation): number {
  const before = stepBack(state)
  return before ? levelOf(before) + 1 : 0
}

/** Returns the state one step back, or undefined if that step closes the settings. */
export function stepBack(state: SettingsNavigation): SettingsNavigation | undefined {
  if (state.screen === 'root') return undefined
  if (state.screen === 'detail')
    return state.backTarget === 'main' ? undefined : { ...state, screen: state.backTarget }
  return state.desktopOrigin === 'connections'
    ? openSection(state, 'remoteServers', undefined, 'main')
    : { ...state, screen: 'root' }
}

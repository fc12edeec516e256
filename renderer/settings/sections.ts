import { hasClientCapability } from '../runtime/clientRuntime.ts'
import { serviceUrls } from '../shell/serviceUrls.ts'

const NAMED_SECTIONS = [
  'profile',
  'workspaces',
  'general',
  'appearance',
  'audio',
  'notifications',
  'privacy',
  'shortcuts',
  'terminal',
  'threads',
  'git',
  'worktrees',
  'search',
  'browser',
  'archived',
  'agents',
  'agentsGeneral',
  'acpRegistry',
  'ai',
  'skills',
  'memory',
  'mcpServers',
  'plugins',
  'crews',
  'usage',
  'import',
  'remoteAccess',
  'remoteServers',
  'changelog',
  'about',
  'dev',
] as const

export type NamedSectionId = (typeof NAMED_SECTIONS)[number]
export type AgentSectionId = `agents:${string}`
export type SettingsSectionId = NamedSectionId | AgentSectionId

export const agentSectionId = (kind: string): AgentSectionId => `agents:${kind}`
export const isAgentSection = (section: string): section is AgentSectionId => section.startsWith('agents:')
/** Returns everything after the first colon, because the kind of a profile contains a colon itself. */
export const agentKindOfSection = (section: AgentSectionId): string => section.slice('agents:'.length)

export function isSettingsSectionId(id: string): id is SettingsSectionId {
  return isAgentSection(id) || NAMED_SECTIONS.some((named) => named === id)
}

export function isInAgentsTree(section: SettingsSectionId): boolean {
  return isAgentSection(section) || ['agents', 'agentsGeneral', 'acpRegistry'].includes(section)
}

const sections = (...ids: NamedSectionId[]): ReadonlySet<string> => new Set(ids)

const REMOTE_HIDDEN_SECTIONS = sections('privacy', 'remoteAccess', 'remoteServers', 'browser', 'about')
const REMOTE_SESSION_SECTIONS = sections(
  'profile',
  'workspaces',
  'general',
  'appearance',
  'audio',
  'notifications',
  'terminal',
  'git',
  'worktrees',
  'archived',
  'agentsGeneral',
  'ai',
  'memory',
  'crews',
  'usage',
  'import',
  'remoteServers',
  'changelog',
)

/** The sections that wait for the host's connection in a browser. The pages of single agents wait, too. */
export const CONNECTION_GATED_SECTIONS = sections(
  'archived',
  'profile',
  'agents',
  'agentsGeneral',
  'acpRegistry',
  'ai',
  'skills',
  'memory',
  'plugins',
  'usage',
  'import',
)

/** The sections about the desktop, which a phone lists on a separate screen. */
export const HOST_LEVEL_SECTIONS = sections(
  'profile',
  'usage',
  'ai',
  'skills',
  'memory',
  'mcpServers',
  'plugins',
  'search',
  'threads',
  'acpRegistry',
  'agentsGeneral',
  'crews',
  'import',
  'git',
  'archived',
)

/**
 * The sections that show a host selector in a remote session. Selecting a host there switches the whole
 * window to it, except on pages with a selector of their own (`isHostScopedSection`).
 */
export const MACHINE_SELECTOR_SECTIONS = sections(
  'profile',
  'git',
  'worktrees',
  'ai',
  'skills',
  'memory',
  'usage',
  'import',
)

const HOST_SCOPED_SECTIONS = sections(
  'mcpServers',
  'plugins',
  'crews',
  'git',
  'worktrees',
  'search',
  'threads',
)
const HOST_SCOPED_ON_DESKTOP = sections('memory', 'skills', 'ai', 'import')

/**
 * The sections that show only an explanation on devices with read-only access to a host, because the host
 * doesn't send them this data.
 */
const HIDDEN_IF_READ_ONLY = sections('mcpServers', 'plugins', 'import', 'acpRegistry')
/**
 * The sections whose controls are disabled on a device with read-only access to the host. The other sections
 * edit only this window, or disable their controls themselves.
 */
const LOCKED_IF_READ_ONLY = sections(
  'workspaces',
  'threads',
  'git',
  'worktrees',
  'search',
  'agentsGeneral',
  'ai',
  'memory',
  'crews',
  'usage',
)

/** Returns how a page appears on a device with read-only access to the host. */
export function readOnlyPageAccess(section: string): 'open' | 'locked' | 'hidden' {
  if (HIDDEN_IF_READ_ONLY.has(section)) return 'hidden'
  return LOCKED_IF_READ_ONLY.has(section) || isAgentSection(section) ? 'locked' : 'open'
}

/** Whether the page edits the machine that is selected in the settings. */
export function isHostScopedSection(section: string, remoteSession: boolean): boolean {
  return HOST_SCOPED_SECTIONS.has(section) || (!remoteSession && HOST_SCOPED_ON_DESKTOP.has(section))
}

export function isSettingsSectionVisible(section: string, remoteSession: boolean): boolean {
  if (section === 'remoteAccess' && !hasClientCapability('localBackend')) return false
  // Without an address to load it from, the changelog would always be empty.
  if (section === 'changelog' && !serviceUrls().changelog) return false
  if (!remoteSession || !REMOTE_HIDDEN_SECTIONS.has(section)) return true
  return section === 'remoteServers' && hasClientCapability('manageRemoteEnvironments')
}

/** Whether the section can be added to the sidebar as a shortcut. */
export function isSettingsSectionListed(section: string, remoteSession: boolean): boolean {
  return (
    isSettingsSectionVisible(section, remoteSession) &&
    (!remoteSession || REMOTE_SESSION_SECTIONS.has(section))
  )
}

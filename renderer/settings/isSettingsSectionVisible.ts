/*
 * Decides whether a settings section is shown, from the client's capabilities and whether the
 * session is remote.
 */
import { hasClientCapability } from '../runtime/clientRuntime.ts'

const REMOTE_HIDDEN_SECTIONS = new Set(['privacy', 'remoteAccess', 'remoteServers', 'browser', 'about'])

export function isSettingsSectionVisible(section: string, remoteSession: boolean): boolean {
  // Applies to local sessions too, so it must come before the early return below.
  if (section === 'remoteAccess' && !hasClientCapability('localBackend')) return false
  if (!remoteSession || !REMOTE_HIDDEN_SECTIONS.has(section)) return true
  return section === 'remoteServers' && hasClientCapability('manageRemoteEnvironments')
}

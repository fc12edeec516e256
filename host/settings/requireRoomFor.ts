import type { HostResourceAdmission } from '../../renderer/contracts/settings/settingsGroups.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'

const THINGS: Record<keyof HostResourceAdmission, string> = {
  maxActiveAgentSessions: 'agents',
  maxActiveTerminalShells: 'terminals',
  maxActiveGenerationHelpers: 'helpers for titles and messages',
}

/** Refuses one more of something whose number the user has limited. Zero is no limit. */
export function requireRoomFor(
  { settings }: Pick<HostContext, 'settings'>,
  name: keyof HostResourceAdmission,
  running: number,
): void {
  const limit = settings.read().hostResourceAdmission[name]
  if (limit === 0 || running < limit) return
  const message = `This machine runs as many ${THINGS[name]} as it may (${limit}). Let one end, or raise the limit in Settings, under Threads.`
  throw new HostError(409, 'resource_limit_reached', message)
}

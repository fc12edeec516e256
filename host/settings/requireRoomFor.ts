import type { HostResourceAdmission } from '../../renderer/contracts/settings/settingsGroups.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'

/** The error for each limit. Write whole sentences, because clients translate them. */
const REFUSALS: Record<keyof HostResourceAdmission, (limit: number) => string> = {
  maxActiveAgentSessions: (limit) =>
    `This machine has reached its limit of running agents (${limit}). Stop one, or raise the limit in Settings, under Threads.`,
  maxActiveTerminalShells: (limit) =>
    `This machine has reached its limit of running terminals (${limit}). Close one, or raise the limit in Settings, under Threads.`,
  maxActiveGenerationHelpers: (limit) =>
    `This machine has reached its limit of writing agents (${limit}). Wait until one has finished, or raise the limit in Settings, under Threads.`,
}

/**
 * Throws if as many agents, terminals or writing helpers are running as the user's settings allow. Writing
 * helpers are agents that write texts for the user, such as titles and commit messages. A limit of zero means
 * no limit.
 */
export function requireRoomFor(
  { settings }: Pick<HostContext, 'settings'>,
  name: keyof HostResourceAdmission,
  running: number,
): void {
  const limit = settings.read().hostResourceAdmission[name]
  if (limit === 0 || running < limit) return
  throw new HostError(409, 'resource_limit_reached', REFUSALS[name](limit))
}

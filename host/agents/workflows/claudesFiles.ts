import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { parseClaudeProfileConfig } from '../../../renderer/contracts/records/agents/agentProfileConfig.ts'
import { isForeignNetworkPath } from '../../files/knownFolders.ts'
import { isInside, resolveMissing } from '../../files/projectPath.ts'
import type { HostContext } from '../../hostContext.ts'
import { requireScope, type Session } from '../../http/session.ts'
import { userEnvironment } from '../../terminals/userEnvironment.ts'
import { resolveFromHome } from '../setup/homeFolder.ts'

/**
 * Resolves a path that a client has named. Throws if it leads outside of Claude's records, unless the client
 * may open any folder. Network paths are refused without accessing them, because any access would already
 * sign in to the other machine.
 */
export async function requireClaudesFile(host: HostContext, session: Session, path: string): Promise<string> {
  const place = resolve(path)
  if (session.scopes.includes('projects:manage')) return place
  if (!isForeignNetworkPath(host, place)) {
    const real = await resolveMissing(place)
    for (const home of claudesHomes(host)) {
      if (isInside(await resolveMissing(join(home, 'projects')), real)) return place
    }
  }
  requireScope(session, 'projects:manage')
  return place
}

function claudesHomes({ settings }: HostContext): string[] {
  const profiles = Object.values(settings.read().agentInstances).filter(({ driver }) => driver === 'claude')
  const folders = profiles.flatMap(({ config }) => {
    try {
      return resolveFromHome(parseClaudeProfileConfig(config).configDir)
    } catch {
      return [] // Claude can't have run with an invalid profile.
    }
  })
  return [userEnvironment().CLAUDE_CONFIG_DIR ?? join(homedir(), '.claude'), ...folders]
}

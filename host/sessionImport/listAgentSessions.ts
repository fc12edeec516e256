import { homedir } from 'node:os'
import { methods, type SessionInfo } from '@agentclientprotocol/sdk/unstable'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import { startAgentProcess } from '../agents/agentProcess.ts'
import type { AgentDefinition } from '../agents/agentTable.ts'

const LIMIT_MS = 30_000
const MAX_SESSIONS = 2000

/** The conversations that an agent remembers, of all folders. None when it could not repeat them anyway. */
export async function listAgentSessions(
  definition: AgentDefinition,
  appVersion: string,
  closing: AbortSignal,
): Promise<{ sessions: SessionInfo[]; isWhole: boolean }> {
  const { agent, about, stop } = await startAgentProcess({
    definition,
    cwd: homedir(),
    appVersion,
    signal: AbortSignal.any([closing, AbortSignal.timeout(LIMIT_MS)]),
    capabilities: {},
    handlers: (app) => app,
  })
  try {
    const { loadSession, sessionCapabilities } = about.agentCapabilities ?? {}
    const sessions: SessionInfo[] = []
    if (!loadSession || !sessionCapabilities?.list) return { sessions, isWhole: true }
    let cursor: string | null | undefined
    do {
      const page = await agent.request(methods.agent.session.list, cursor ? { cursor } : {})
      sessions.push(...page.sessions)
      cursor = page.nextCursor
    } while (cursor && sessions.length < MAX_SESSIONS)
    return { sessions, isWhole: !cursor }
  } finally {
    // Nobody needs to wait while it leaves.
    ignoreFailure(stop())
  }
}

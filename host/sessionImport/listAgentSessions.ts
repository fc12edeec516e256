import { homedir } from 'node:os'
import { methods, type SessionInfo } from '@agentclientprotocol/sdk/unstable'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import { startAgentProcess } from '../agents/agentProcess.ts'
import type { AgentDefinition } from '../agents/agentTable.ts'
import { listOpenCodeSessions } from '../agents/openCodePort.ts'
import { freePort } from '../ports/freePort.ts'
import { ownPlace, type Place } from '../trust/trustedPlace.ts'
import { withTimeLimit } from '../withTimeLimit.ts'

const LIMIT_MS = 30_000
const MAX_SESSIONS = 2000

/**
 * Returns an agent's sessions from all folders. Returns none if the agent can't send the messages of earlier
 * sessions again, which the import needs.
 */
export async function listAgentSessions(
  definition: AgentDefinition,
  /**
   * The folders whose sessions to request, if the agent lists only one folder at a time. Some agents run the
   * plugins of a folder that is merely named in the request.
   */
  folders: readonly Place[],
  appVersion: string,
  closing: AbortSignal,
): Promise<{ sessions: SessionInfo[]; isWhole: boolean }> {
  const signal = withTimeLimit(closing, LIMIT_MS)
  const port = definition.asksOnPort && (await freePort())
  const { agent, about, stop } = await startAgentProcess({
    definition: port ? { ...definition, args: [...definition.args, '--port', String(port)] } : definition,
    cwd: ownPlace(homedir()),
    appVersion,
    signal,
    capabilities: {},
    handlers: (app) => app,
  })
  try {
    const { loadSession, sessionCapabilities } = about.agentCapabilities ?? {}
    const sessions: SessionInfo[] = []
    if (!loadSession || !sessionCapabilities?.list) return { sessions, isWhole: true }
    // Through the agent protocol, OpenCode lists only the sessions of one repository at a time. Its own
    // server lists all sessions, so try that first. Older versions don't support this.
    const ofAllFolders =
      port && (await listOpenCodeSessions(port, MAX_SESSIONS, signal).catch(() => undefined))
    if (ofAllFolders) return { sessions: ofAllFolders, isWhole: ofAllFolders.length < MAX_SESSIONS }
    for (const cwd of definition.listsOneFolder ? new Set([homedir(), ...folders]) : [undefined]) {
      let cursor: string | null | undefined
      do {
        const page = await agent.request(methods.agent.session.list, {
          ...(cwd && { cwd }),
          ...(cursor && { cursor }),
        })
        sessions.push(...page.sessions)
        cursor = page.nextCursor
        if (cursor && sessions.length >= MAX_SESSIONS) return { sessions, isWhole: false }
      } while (cursor)
    }
    return { sessions, isWhole: true }
  } finally {
    // Don't wait for the agent to exit.
    ignoreFailure(stop())
  }
}

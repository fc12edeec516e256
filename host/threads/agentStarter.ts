import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import type { Project } from '../../renderer/contracts/records/projects/project.ts'
import type { ThreadInput } from '../../renderer/contracts/records/threads/threadInput.ts'
import type { ThreadAgents } from '../agents/agentRegistry.ts'
import type { AgentSession, SessionStart } from '../agents/agentSession.ts'
import { createWarmAgent } from '../agents/warmAgent.ts'
import type { ToolOwners } from '../agentTools/agentTool.ts'
import { isAttached } from '../agentTools/isAttached.ts'
import { createToolServer, serversOf } from '../agentTools/toolServer.ts'
import { getsCrossagents } from '../crossagents/delegation.ts'
import type { HostContext } from '../hostContext.ts'
import type { OfferedMcpServers } from '../mcp/offerServers.ts'
import { launchMcpServers } from '../mcp/threadServers.ts'
import { placeIfTrusted, trustedPlace } from '../trust/trustedPlace.ts'
import { VISUAL_FORMATS } from './visualFormats.ts'

/** The start of a thread's agent, before it is known whether the user trusts the folder. */
export type ThreadAgentStart = Omit<SessionStart, 'cwd'> & { cwd: string }

export type ServerChoice = Pick<ThreadInput['config'], 'mcpServerOverrides'>

/**
 * Starts agents with the host's own tools, either for a thread or in advance, so that the next thread starts
 * faster.
 */
export function createAgentStarter(host: HostContext, agents: ThreadAgents) {
  const { settings, appVersion } = host
  const warmAgent = createWarmAgent()
  const toolServer = createToolServer(host)

  const lendsDevices = () =>
    host.devices.isOffered() && !settings.read().disabledBuiltInMcpServers['app-controls']

  const offerMcpServers = (projectId: string, config: ServerChoice): OfferedMcpServers =>
    host.mcp.offer(launchMcpServers(host, projectId, config))

  return {
    lendsDevices,
    offerMcpServers,
    async start(asked: ThreadAgentStart, tools: ToolOwners): Promise<AgentSession> {
      const start = { ...asked, cwd: await trustedPlace(asked.cwd) }
      const ahead = { ...start, mcpServers: await toolServer.entriesAhead(serversOf(tools)) }
      return warmAgent.start({ ...start, mcpServers: await toolServer.admit(tools, warmAgent.fits(ahead)) })
    },
    async prewarm(
      { id, location, lastDraftConfig }: Project,
      agentKind: string,
      servers: ServerChoice,
    ): Promise<void> {
      const definition = agents.find(agentKind, lastDraftConfig ?? undefined)
      if (!definition) return
      // Merely opening a project must not run anything that its files name.
      const cwd = await placeIfTrusted(locationHostPath(location))
      if (!cwd) return
      const userMcpServers = offerMcpServers(id, servers)
      const mcpServers = await toolServer.entriesAhead([
        ...(getsCrossagents(lastDraftConfig ?? {}, settings.read()) ? (['crossagents'] as const) : []),
        ...(isAttached('browser', lastDraftConfig?.browserMcp, settings.read())
          ? (['browser'] as const)
          : []),
        ...(lendsDevices() ? (['app-controls'] as const) : []),
      ])
      const instructions = VISUAL_FORMATS
      const start = { definition, cwd, mcpServers, userMcpServers, instructions, appVersion }
      // An agent only reports a project's own commands once a session runs in the project's folder. Store
      // these commands, because the message field offers them for a new thread.
      warmAgent.prepare(start, (session) => agents.noteSession(definition.kind, session, cwd))
    },
    close: () => Promise.all([warmAgent.close(), toolServer.close()]),
  }
}

export type AgentStarter = ReturnType<typeof createAgentStarter>

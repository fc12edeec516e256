import type { HostContext } from '../hostContext.ts'
import { get, type Route } from '../http/route.ts'
import type { AgentRegistry } from './agentRegistry.ts'

export function createAgentRoutes({ log, signals }: HostContext, agents: AgentRegistry): Route[] {
  const look = (kinds?: 'all') =>
    void agents.refresh(kinds).catch((error: unknown) => log('agents', String(error)))
  look()
  // After a sign-in, probe all agents, even if their programs haven't changed: the event doesn't say which
  // agent the sign-in was for.
  signals.onAgentSetupEnded((setup) => {
    if (setup === 'login') agents.noteOtherAccount()
    look(setup === 'login' ? 'all' : undefined)
  })
  return [
    get('/api/agent-statuses', 'session:read', ({ query }) => {
      if (!agents.report().detecting && agents.isOutdated()) look()
      const report = agents.report()
      if (query.get('slashCommands') !== '0') return report
      return {
        ...report,
        windows: report.windows.map(({ capabilities, ...status }) => {
          const { slashCommands: _left, ...rest } = capabilities
          return { ...status, capabilities: rest }
        }),
      }
    }),
    get('/api/agents/:kind/slash-commands', 'session:read', ({ params }) => {
      const status = agents.report().windows.find(({ kind }) => kind === params.kind)
      return { commands: status?.capabilities.slashCommands ?? [] }
    }),
  ]
}

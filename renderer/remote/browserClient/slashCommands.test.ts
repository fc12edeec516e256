/*
 * Checks that refreshing a host's list of agents reloads commands just for the agents that were
 * asked about earlier.
 */
import { expect, it } from 'vitest'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import { loadCommands, refreshAgentSlashCommandCache } from './slashCommands.ts'

it('when the list of agents is updated, reloads only slash commands that were requested before', async () => {
  const agent = (kind: string) => ({ kind, installed: true, capabilities: {} }) as AgentStatus
  const report = { windows: [agent('claude'), agent('codex')], wsl: [] }
  // This load never settles, so `claude` is known merely as a pending request. The refresh has to
  // count that as requested too.
  void loadCommands('https://desk', 'claude', () => new Promise(() => undefined))
  const filled = await refreshAgentSlashCommandCache('https://desk', report, async (kind) => ({
    commands: [{ id: 'help', label: `Help of ${kind}` }],
  }))
  expect(filled.windows.map(({ capabilities }) => capabilities.slashCommands?.[0]?.label)).toEqual([
    'Help of claude',
    undefined,
  ])
})

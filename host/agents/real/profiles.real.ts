import { afterAll, beforeAll, describe, it, vi } from 'vitest'
import type { AgentStatuses } from '../../../renderer/contracts/records/agents/agentStatus.ts'
import { startConversation } from '../../testing/startConversation.ts'
import { startModelStandIn } from './modelStandIn.ts'
import { REAL_AGENTS } from './realAgents.ts'
import { PATIENCE, startRealAgent } from './startRealAgent.ts'

const routeTo = (address: string) => ({ endpoint: `${address}/v1`, model: 'near:1b', contextLength: 131_072 })

const CASES = [
  {
    kind: 'claude',
    local: (address: string) => ({ configDir: '~/.claude-near', local: routeTo(address) }),
    settings: { chromeIntegration: false },
  },
  {
    kind: 'codex',
    local: (address: string) => ({ local: routeTo(address) }),
    settings: { maxSubagents: '3', subagentModel: 'stand-in', subagentEffort: 'low', planEffort: 'high' },
  },
  {
    kind: 'opencode',
    local: (address: string) => ({ connection: 'local', ...routeTo(address) }),
    settings: {},
  },
]

describe.concurrent.each(CASES)('$kind with its settings', ({ kind, local, settings }) => {
  let machine: Awaited<ReturnType<typeof startRealAgent>>
  beforeAll(async () => {
    machine = await startRealAgent(REAL_AGENTS.find((agent) => agent.kind === kind)!)
  })
  afterAll(() => machine?.stop())

  async function start(agentKind: string, prompt: string) {
    const { client, projectId } = machine
    const scope = { agentKinds: [agentKind] }
    const { windows } = await client.call<AgentStatuses>('refreshAgentStatuses', { wslDistros: [], scope })
    const config = { model: windows.find((status) => status.kind === agentKind)!.capabilities.models[0]!.id }
    const thread = await startConversation(client, { projectId, agentKind, config, prompt })
    const answers = (text: string) =>
      vi.waitUntil(async () => {
        const [lines, status] = [(await thread.lines()).join('\n'), await thread.status()]
        if (status === 'error') throw new Error(lines)
        return status === 'finished' && lines.includes(text)
      }, PATIENCE)
    return { ...thread, config, answers }
  }

  it.sequential('sends requests only to the local server of its profile', async ({
    expect,
    onTestFinished,
  }) => {
    const server = await startModelStandIn()
    onTestFinished(() => server.close())
    const payload = { id: 'near', driver: kind, config: local(server.address) }
    await machine.client.post('/api/settings/agent-profiles/command', { kind: 'create', payload })
    const thread = await start(`${kind}:near`, server.cue('near', { text: 'From nearby.' }))
    await thread.answers('From nearby.')
    const answer = await machine.client.call('generateTitle', {
      agentKind: `${kind}:near`,
      projectLocation: { kind: 'posix', path: machine.project },
      selection: thread.config,
      prompt: 'cue-title',
    })
    expect(answer).toEqual({ title: 'Done with title' })
    expect([...machine.model.requests('near'), ...machine.model.requests('title')]).toEqual([])
  })

  it.sequential('accepts its settings, and keeps the conversation when the context size changes', async ({
    expect,
  }) => {
    await machine.client.post('/api/settings', { agentSettings: { [kind]: settings } })
    const thread = await start(kind, machine.model.cue('first', { text: 'One.' }))
    await thread.answers('One.')
    const prompt = machine.model.cue('second', { text: 'Two.' })
    await thread.post('send', { prompt, config: { ...thread.config, contextSize: '150k' } })
    await thread.answers('Two.')
    expect(machine.model.requests('second').some(({ conversation }) => conversation.includes('One.'))).toBe(
      true,
    )
    // Codex reserves a twentieth of the context's 150,000 tokens for itself.
    if (kind === 'codex') expect((await thread.history()).contextUsage?.maxTokens).toBe(142_500)
  })

  it.runIf(kind === 'claude').sequential('runs a model that only its profile defines', async ({ expect }) => {
    const config = { configDir: '~/.claude-other', models: [{ id: 'other-5' }] }
    const payload = { id: 'other', driver: kind, config }
    await machine.client.post('/api/settings/agent-profiles/command', { kind: 'create', payload })
    await machine.client.post('/api/settings', {
      agentSettings: { 'claude:other': { chromeIntegration: true } },
    })
    const thread = await start('claude:other', machine.model.cue('other', { text: 'As another.' }))
    await thread.answers('As another.')
    expect((await thread.history()).thread.config.model).toBe('other-5')
  })
})

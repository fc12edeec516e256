import { expect, it } from 'vitest'
import { testFolder } from '../git/testRepository.ts'
import { askOnce } from './askOnce.ts'

/** A fake Codex. Its answer tells the test how the session and the turn were started. */
const CODEX = `
  const { account = {}, opened = { environments: [] } } = JSON.parse(process.env.CASE)
  const send = (message) => console.log(JSON.stringify(message))
  const told = {}
  require('readline').createInterface({ input: process.stdin }).on('line', (line) => {
    const { id, method, params } = JSON.parse(line)
    told[method] = params
    const models = [{ model: 'small', supportedReasoningEfforts: [{ reasoningEffort: 'low' }] }]
    const results = {
      'account/read': { account, requiresOpenaiAuth: true },
      'experimentalFeature/list': {
        data: [
          { name: 'fast_mode', enabled: true },
          { name: 'pets', enabled: false },
          { name: 'telepathy', enabled: true },
        ],
      },
      'config/read': { config: { mcp_servers: { notes: { command: 'notes' } } } },
      'skills/list': { data: [{ skills: [{ name: 'deploy' }] }] },
      'thread/start': { thread: { id: 'one', ...opened }, model: 'large' },
      'model/list': { data: models },
    }
    const isRejected = method === 'thread/start' && opened.error
    send(isRejected ? { id, error: opened.error } : { id, result: results[method] ?? {} })
    if (method !== 'turn/start') return
    for (const text of ['I will answer.', JSON.stringify(told)])
      send({ method: 'item/completed', params: { item: { type: 'agentMessage', text } } })
    send({ method: 'turn/completed', params: { turn: { status: 'completed' } } })
  })`

const ask = (situation: object) =>
  askOnce({
    definition: {
      kind: 'codex',
      label: 'Codex',
      command: process.execPath,
      args: ['-e', CODEX],
      env: {
        CASE: JSON.stringify(situation),
        CODEX_CONFIG: JSON.stringify({
          model_provider: 'near',
          web_search: 'live',
          mcp_servers: { wiki: { command: 'wiki' } },
        }),
      },
      withoutTools: { usesAppServer: true },
    },
    config: { model: 'small', effort: 'low' },
    prompt: 'Bread 🥐'.slice(0, -1),
    host: { appVersion: '0', dataDir: testFolder().path },
    signal: new AbortController().signal,
  })

it("keeps Codex's provider for a one-off task, but none of the tools, not even unknown ones", async () => {
  const told = JSON.parse(await ask({})) as Record<string, { config?: object }>
  expect(told['thread/start']).toMatchObject({ ephemeral: true, environments: [] })
  expect(told['thread/start']!.config).toEqual({
    model_provider: 'near',
    agents: { enabled: false },
    features: { telepathy: false },
    mcp_servers: { notes: { enabled: false } },
    notify: [],
    orchestrator: { skills: { enabled: false } },
    skills: { config: [{ name: 'deploy', enabled: false }] },
    web_search: 'disabled',
  })
  const input = [{ type: 'text', text: 'Bread \uFFFD' }]
  expect(told['turn/start']).toMatchObject({ model: 'small', effort: 'low', input })
})

it.each([
  ['may run commands', { opened: { environments: [{ environmentId: 'local' }] } }, 'one_shot_unsupported'],
  ["doesn't say whether it may run commands", { opened: {} }, 'one_shot_unsupported'],
  ['rejects the settings', { opened: { error: { code: -32600, message: '' } } }, 'one_shot_unsupported'],
  ['is signed out', { account: null }, 'agent_failed'],
])("doesn't send Codex a one-off task if it %s", async (_what, situation, code) => {
  await expect(ask(situation)).rejects.toMatchObject({ code })
})

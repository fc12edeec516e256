import { expect, it } from 'vitest'
import { testAgent, testCapabilities } from '../../../agents/testAgent.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import {
  listTitleProviders,
  resolveTitleModel,
  runTitleGeneration,
  type TitleRequest,
} from './runTitleGeneration.ts'

const oneShot = { supportsOneShot: true, efforts: ['low', 'high'] }
const agents = [
  testAgent('claude', testCapabilities(['big', 'big-mini'], oneShot)),
  testAgent('codex', testCapabilities(['gemini', 'other'], oneShot)),
  testAgent('gemini', testCapabilities(['chat'], {})),
]
const request = (fields: Partial<TitleRequest>): TitleRequest => ({
  projectLocation: { kind: 'posix', path: '/p' },
  agentStatuses: agents,
  provider: 'auto',
  prompt: 'Fix it',
  invoke: async ({ agentKind, selection }) => ({
    title: `${agentKind} ${selection.model} ${selection.effort}`,
  }),
  ...fields,
})
const failFor = (...kinds: string[]): TitleRequest['invoke'] => {
  return async ({ agentKind }) => {
    if (kinds.includes(agentKind)) throw new Error('busy')
    return { title: agentKind }
  }
}

it.each([
  ['the small model of the first agent', {}, /^(claude big-mini|codex gemini) low$/],
  [
    'the agent and model that the user chose',
    { provider: 'codex', model: 'other', effort: 'high' },
    /^codex other high$/,
  ],
  ['the next agent if one fails', { invoke: failFor('claude') }, /^codex$/],
  ['no other agent if the chosen one fails', { provider: 'claude', invoke: failFor('claude') }, /^busy$/],
  [
    'no further agent after all have failed',
    { invoke: failFor('claude', 'codex') },
    /^Auto title generation failed\. \w+: busy \| \w+: busy$/,
  ],
  [
    'no agent that cannot answer single questions',
    { provider: 'gemini' },
    /^No agent available to generate title$/,
  ],
])('to create a title, asks %s', async (_name, fields, expected) => {
  expect(await runTitleGeneration(request(fields)).catch((error: Error) => error.message)).toMatch(expected)
})

it.each([
  ['first the agent that has read it', ['codex'], /^codex gemini low$/],
  ['only the local model if no other model has read it', ['codex:home'], /^codex:home qwen $/],
  [
    'any agent if an agent without a local model has also read it',
    ['codex:home', 'codex'],
    /^codex gemini low$/,
  ],
  [
    'only the local model if the only other reader is the practice agent',
    ['codex:home', 'acp-generic:practice'],
    /^codex:home qwen $/,
  ],
])('for a title of a thread that agents have already read, asks %s', async (_name, readers, expected) => {
  const local = testAgent('codex:home', testCapabilities(['qwen', 'gpt-mini'], { supportsOneShot: true }))
  const practice = testAgent('acp-generic:practice', testCapabilities(['quick'], { supportsOneShot: true }))
  const agentStatuses = [...agents, { ...local, hasLocalModel: true }, practice]
  const asked = request({ agentStatuses, readers: readers.map((agentKind) => ({ agentKind })) })
  expect(await runTitleGeneration(asked)).toMatch(expected)
  const failing = request({
    agentStatuses,
    readers: [{ agentKind: 'codex:home' }],
    invoke: failFor('codex:home'),
  })
  await expect(runTitleGeneration(failing)).rejects.toThrow('codex:home: busy')
})

// OpenCode first lists the model that the user has set there. If that one is free, none is set. In a terminal,
// OpenCode doesn't say which model it uses.
it.each([
  ['opencode own/small', 'own/large own/small', 'own/small'],
  ['opencode opencode/opus', 'opencode/free opencode/opus', 'opencode/opus, claude'],
  ['opencode opencode/free', 'openai/gpt opencode/free', 'opencode/free, claude'],
  ['opencode', 'openai/gpt openai/mini', 'openai/gpt, claude'],
  ['opencode', 'own/large opencode/free', 'own/large'],
  ['opencode', 'opencode/free openai/gpt openai/mini', 'openai/mini, claude'],
  ['opencode', 'opencode/free openai/gpt own/large', 'own/large'],
  ['opencode', 'opencode/free', 'opencode/free, claude'],
  ['gemini chat', 'opencode/opus opencode/free', 'claude, opencode/opus'],
  ['gemini chat', 'opencode/big-pickle opencode/opus', 'claude'],
  [
    'gemini chat',
    'openai/gpt-6 openai/gpt-5-mini openai/gpt-6-mini google/gemini-7-flash',
    'claude, openai/gpt-6-mini',
  ],
  [
    'opencode openai/gpt-6',
    'openai/gpt-6 openai/gpt-6-mini-fast openai/gpt-image-6-mini',
    'openai/gpt-6, claude',
  ],
  [
    'opencode openai/gpt-5-mini',
    'openai/gpt-6 openai/gpt-5-mini openai/gpt-6-mini',
    'openai/gpt-5-mini, claude',
  ],
  [
    'opencode opencode/glm-flash-free',
    'opencode/glm-flash-free opencode/glm-flash',
    'opencode/glm-flash-free, claude',
  ],
  ['opencode ollama/qwen-3', 'ollama/qwen-3 ollama/qwen-mini', 'ollama/qwen-3'],
])(
  'if "%s" has read a thread, and OpenCode offers "%s", asks "%s" for its title',
  (reader, models, asked) => {
    const [agentKind = '', model] = reader.split(' ')
    const opencode = testAgent('opencode', testCapabilities(models.split(' '), oneShot))
    const [claude, , gemini] = agents
    const found = listTitleProviders([claude!, gemini!, opencode], 'auto', {
      readers: [{ agentKind, model }],
    })
    const names = found.map((agent) =>
      agent.kind === 'opencode' ? resolveTitleModel(agent, '', '').model : agent.kind,
    )
    expect(names.join(', ')).toBe(asked)
  },
)

it("asks another agent if the thread's agent can't generate titles, unless it used a local model", async () => {
  const pi = testAgent('pi', testCapabilities(['openai/large', 'ollama/large'], {}))
  const kimi = testAgent('kimi', testCapabilities(['kimi-code/large'], {}))
  const ask = (model: string, agentKind = 'pi') =>
    runTitleGeneration(request({ agentStatuses: [...agents, pi, kimi], readers: [{ agentKind, model }] }))
  expect(await ask('openai/large')).toMatch(/^(claude|codex) /)
  expect(await ask('kimi-code/large', 'kimi')).toMatch(/^(claude|codex) /)
  await expect(ask('ollama/large')).rejects.toThrow('No agent available')
})

it.each([
  ['opencode', 'opencode/big-pickle'],
  ['acp-generic:kilo', 'kilo/kilo-auto/free'],
])('the free service of %s writes titles if the user has disabled all other agents', async (kind, model) => {
  const free = testAgent(kind, testCapabilities([model], { supportsOneShot: true }))
  const codex = testAgent('codex', testCapabilities(['gpt']))
  const inOtherDistro = { ...free, envDistro: 'Debian' }
  const ask = (...disabledAgents: string[]) =>
    runTitleGeneration(request({ agentStatuses: [codex, free, inOtherDistro], disabledAgents }))
  await expect(ask()).rejects.toThrow('No agent available')
  expect((await ask('codex')).trim()).toBe(`${kind} ${model}`)
})

const unnamed = testAgent('claude:mine', testCapabilities(['default']))
const lacking = { ...unnamed, requiredRegistryAgentId: 'claude-acp' }
it.each([
  ['never names its model', /^No agent available/, [unnamed]],
  ['was removed', /^No agent available/, []],
  ['has a local model, but no adapter yet', /^No agent available/, [{ ...lacking, hasLocalModel: true }]],
  ['has no adapter yet', /^(claude|codex) /, [lacking]],
])('if the agent of a thread %s, the answer to a request for a title is %s', async (_name, answer, its) => {
  const asked = request({
    agentStatuses: [...agents, ...its],
    readers: [{ agentKind: 'claude:mine', model: 'default' }],
  })
  expect(await runTitleGeneration(asked).catch((error: Error) => error.message)).toMatch(answer)
})

it('asks a disabled agent only if the user chose it for titles', async () => {
  useSharedSettingsStore.setState({ disabledAgents: ['claude'] })
  const ask = (provider: string) => runTitleGeneration(request({ provider }))
  expect([await ask('auto'), await ask('claude')]).toEqual(['codex gemini low', 'claude big-mini low'])
  useSharedSettingsStore.setState({ disabledAgents: [] })
})

import { mkdir, mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import type { AgentProfilesAnswer } from '../../../renderer/contracts/records/agents/agentProfileCommand.ts'
import type { AgentStatuses } from '../../../renderer/contracts/records/agents/agentStatus.ts'
import { SECRET_MASK } from '../../../renderer/contracts/settings/agentSecrets.ts'
import { addProject, startConversation } from '../../testing/startConversation.ts'
import { type TestHost, startTestHost } from '../../testing/startTestHost.ts'
import { practiceAgent } from '../practiceAgent.ts'

let host: TestHost
let folder: string
let projectId: string

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'quorvane-profiles-'))
  const { command, args } = practiceAgent()
  const script = `#!/bin/sh\nexec ${[command, ...args].map((word) => `'${word}'`).join(' ')}\n`
  host = await startTestHost({ agentPath: folder })
  // Let the host look for agents before they are installed. It starts each agent that it finds to read what
  // it offers, and the tests would have to wait for that.
  await host.client.call('refreshAgentStatuses', { wslDistros: [] })
  for (const name of ['gemini', 'codex-acp', 'claude-agent-acp', 'cursor-agent', 'opencode'])
    await writeFile(join(folder, name), script, { mode: 0o755 })
  projectId = await addProject(host.client, folder)
})
afterAll(async () => {
  await host.stop()
  await rm(folder, { recursive: true })
})

const command = (body: object) =>
  host.client.post<AgentProfilesAnswer>('/api/settings/agent-profiles/command', body)
const create = (payload: object) => command({ kind: 'create', payload })
const secret = (value: string, more: object = {}) => ({ value, sensitive: true, ...more })
const secretsFile = () => readFile(join(host.dataDir, 'secrets.json'), 'utf8')
const telling = (variables: string[]) => `script ${JSON.stringify([{ variables }])}`

type Conversation = Awaited<ReturnType<typeof startConversation>>

async function told(conversation: Conversation, count = 1): Promise<Record<string, string>> {
  const answers = async () =>
    (await conversation.lines()).flatMap((line) => /: (\{.*\})$/.exec(line)?.[1] ?? [])
  await expect.poll(answers).toHaveLength(count)
  await conversation.until('finished')
  return JSON.parse((await answers()).at(-1)!) as Record<string, string>
}

const start = (agentKind: string, names: string[], config: object = {}) =>
  startConversation(host.client, {
    projectId,
    agentKind,
    config: { model: 'default', ...config },
    prompt: telling(names),
  })
const variablesOf = async (...args: Parameters<typeof start>) => told(await start(...args))

describe('profiles', () => {
  it('run side by side with their own folders and secrets, which the host never exposes', async () => {
    for (const id of ['work', 'home']) {
      const environment = { TOKEN: secret(`hush-${id}`), REGION: { value: id }, NO_KEY: secret('') }
      await create({ id, driver: 'gemini', config: { homeDir: join(folder, id) }, environment })
    }
    const names = ['TOKEN', 'REGION', 'GEMINI_CLI_HOME', 'NO_KEY']
    expect(await Promise.all([variablesOf('gemini:work', names), variablesOf('gemini:home', names)])).toEqual(
      ['work', 'home'].map((id) => ({
        TOKEN: `hush-${id}`,
        REGION: id,
        GEMINI_CLI_HOME: join(folder, id),
        NO_KEY: '',
      })),
    )
    const statuses = await host.client.call<AgentStatuses>('refreshAgentStatuses', {
      wslDistros: [],
      scope: { agentKinds: ['gemini:work'] },
    })
    expect(statuses.windows).toContainEqual(
      expect.objectContaining({ kind: 'gemini:work', label: 'Gemini · work', installed: true }),
    )
    const profiles = await host.client.get('/api/settings/agent-profiles')
    expect(JSON.stringify([statuses, profiles, host.settings(), host.log])).not.toContain('hush')
    expect((await stat(join(host.dataDir, 'secrets.json'))).mode & 0o777).toBe(0o600)
  })

  it('keep a secret when its variable is renamed, and never store its mask instead', async () => {
    await create({ id: 'kept', driver: 'cursor', environment: { A: secret('first'), B: secret('second') } })
    const set = (environment: object) => command({ kind: 'set-environment', instanceId: 'kept', environment })
    await command({ kind: 'update', instanceId: 'kept', displayName: 'Kept' })
    await set({ C: secret(SECRET_MASK, { storedAs: 'A' }) })
    await expect(set({ B: secret(SECRET_MASK) })).rejects.toThrow('No value is stored for B')
    await host.restart()
    expect(await variablesOf('cursor:kept', ['A', 'B', 'C'])).toEqual({ C: 'first' })
  })

  it('keep their secrets when a window changes the settings, but not when it deletes the profile', async () => {
    await create({ id: 'gone', driver: 'cursor', environment: { A: secret('farewell') } })
    const { agentInstances } = host.settings()
    const write = (gone?: object) =>
      host.callAsWindow('setSharedSettings', {
        ...host.settings(),
        agentInstances: { ...agentInstances, gone },
      })
    await write({ ...agentInstances.gone, displayName: 'Renamed', environment: { A: secret('smuggled') } })
    expect(host.settings().agentInstances.gone).toMatchObject({
      displayName: 'Renamed',
      environment: { A: secret(SECRET_MASK) },
    })
    expect(await secretsFile()).toContain('farewell')
    await write()
    expect(await secretsFile()).not.toContain('farewell')
  })

  it.each([
    ['codex:removed', 'was removed'],
    ['opencode:damaged', "can't be read"],
  ])(
    'show an error if they are removed or damaged, instead of running the agent without them: %s',
    async (kind, reason) => {
      if (kind.endsWith('damaged'))
        await create({ id: 'damaged', driver: 'opencode', config: { connection: 'local' } })
      const conversation = await start(kind, [])
      await conversation.until('error')
      expect((await conversation.history()).thread.errorMessage).toContain(reason)
    },
  )

  it.each([
    [{ id: '../out', driver: 'codex' }, 'invalid_request'],
    [{ id: 'odd', driver: 'codex', environment: { 'A=B': { value: '' } } }, 'invalid_request'],
    [{ id: 'work', driver: 'codex' }, 'profile_exists'],
  ])('reject invalid or duplicate data: %j', async (payload, code) => {
    await expect(create(payload)).rejects.toMatchObject({ code })
  })

  it('are no longer shown as signed in after a change of account', async () => {
    const agentKind = 'gemini:moved'
    const account = (name: string) => ({
      PRACTICE_ACCOUNT: { value: join(folder, name) },
      PRACTICE_KEY: { value: 'opens a session for everyone' },
    })
    const look = () =>
      host.client.call<AgentStatuses>('refreshAgentStatuses', {
        wslDistros: [],
        scope: { agentKinds: [agentKind] },
      })
    const config = { homeDir: join(folder, 'moved') }
    await create({ id: 'moved', driver: 'gemini', config, environment: account('first') })
    await look()
    await host.client.call('authenticateAcpAgent', { agentKind, methodId: 'account' })
    await command({ kind: 'set-environment', instanceId: 'moved', environment: account('second') })
    const { windows } = await look()
    expect(windows.find(({ kind }) => kind === agentKind)?.authState).toBe('unknown')
  })

  it('pass a changed key to a thread that is already open', async () => {
    await create({ id: 'open', driver: 'cursor', environment: { TOKEN: secret('old') } })
    const conversation = await start('cursor:open', ['TOKEN'])
    expect(await told(conversation)).toEqual({ TOKEN: 'old' })
    await command({ kind: 'set-environment', instanceId: 'open', environment: { TOKEN: secret('new') } })
    const message = { prompt: telling(['TOKEN']), config: { model: 'default' } }
    await conversation.post('send', message)
    expect(await told(conversation, 2)).toEqual({ TOKEN: 'new' })
    await command({ kind: 'remove', instanceId: 'open' })
    await conversation.post('send', message)
    await conversation.until('error')
    expect((await conversation.history()).thread.errorMessage).toContain('was removed')
  })

  it('can run a one-off task with a model that only the profile defines', async () => {
    const config = { configDir: join(folder, 'other'), models: [{ id: 'other-5' }] }
    await create({ id: 'other', driver: 'claude', config })
    const { title } = await host.client.call<{ title: string }>('generateTitle', {
      projectLocation: { kind: 'posix', path: folder },
      agentKind: 'claude:other',
      prompt: telling(['ANTHROPIC_MODEL']),
      selection: { model: 'other-5' },
    })
    expect(title).toContain('other-5')
  })

  it("don't send Claude's own sign-in to another service if the user has entered no key for it", async () => {
    const keys = ['ANTHROPIC_API_KEY', 'ANTHROPIC_AUTH_TOKEN', 'CLAUDE_CODE_OAUTH_TOKEN']
    await create({
      id: 'keyless',
      driver: 'claude',
      config: { configDir: join(folder, 'keyless') },
      environment: {
        ANTHROPIC_BASE_URL: { value: 'https://models.example' },
        ...Object.fromEntries(keys.map((name) => [name, { value: '' }])),
      },
    })
    const token = (await variablesOf('claude:keyless', keys)).ANTHROPIC_AUTH_TOKEN
    expect(token).toBe('none')
  })

  it('connect to a local model server without the key of the account', async () => {
    const local = { endpoint: 'http://127.0.0.1:11434/v1', model: 'coder:7b' }
    await create({ id: 'near', driver: 'claude', config: { configDir: join(folder, 'near'), local } })
    await create({ id: 'close', driver: 'codex', config: { local } })
    const own = join(folder, 'own')
    await create({ id: 'own', driver: 'codex', config: { homeDir: own } })
    await create({ id: 'mine', driver: 'claude', config: { configDir: own } })
    const environment = { CLAUDE_CODE_USE_BEDROCK: { value: '1' } }
    await create({ id: 'cloud', driver: 'claude', config: { configDir: join(folder, 'cloud') }, environment })
    await mkdir(own, { recursive: true })
    await writeFile(join(own, 'config.toml'), 'model_provider = "ollama"')
    await writeFile(join(own, 'settings.json'), '{"env":{"ANTHROPIC_BASE_URL":"http://127.0.0.1:11434"}}')
    const clouds = ['CLAUDE_CODE_USE_BEDROCK', 'CLAUDE_CODE_USE_MANTLE']
    for (const name of clouds) vi.stubEnv(name, '1')
    expect(
      await variablesOf('claude:near', [
        'ANTHROPIC_BASE_URL',
        'ANTHROPIC_MODEL',
        'ANTHROPIC_API_KEY',
        ...clouds,
      ]),
    ).toEqual({
      ANTHROPIC_BASE_URL: 'http://127.0.0.1:11434',
      ANTHROPIC_MODEL: 'coder:7b',
      ANTHROPIC_API_KEY: '',
      CLAUDE_CODE_USE_BEDROCK: '',
      CLAUDE_CODE_USE_MANTLE: '',
    })
    vi.unstubAllEnvs()
    expect(await readdir((await variablesOf('codex:close', ['CODEX_HOME'])).CODEX_HOME!)).toEqual([
      'config.toml',
    ])
    // Clients must know which agents only use a model on this machine. `windows` lists all agents outside of
    // WSL.
    const agentKinds = ['codex', 'claude:near', 'codex:close', 'codex:own', 'claude:mine', 'claude:cloud']
    const { windows } = await host.client.call<AgentStatuses>('refreshAgentStatuses', {
      wslDistros: [],
      scope: { agentKinds },
    })
    const asked = windows.filter(({ kind }) => agentKinds.includes(kind))
    expect(asked.filter(({ hasLocalModel }) => !hasLocalModel).map(({ kind }) => kind)).toEqual(['codex'])
    expect(asked).toHaveLength(agentKinds.length)
  })
})

describe('agent settings', () => {
  it('are passed to the agent, even after it restarts with another context size', async () => {
    await host.client.post('/api/settings', {
      agentSettings: { codex: { maxSubagents: '3', subagentModel: '' } },
    })
    const conversation = await start('codex', ['CODEX_CONFIG'], { contextSize: 'auto' })
    const limit = { 'agents.max_concurrent_threads_per_session': 3 }
    expect(JSON.parse((await told(conversation)).CODEX_CONFIG!)).toEqual(limit)
    await conversation.post('send', {
      prompt: telling(['CODEX_CONFIG']),
      config: { model: 'default', contextSize: '400k' },
    })
    expect(JSON.parse((await told(conversation, 2)).CODEX_CONFIG!)).toEqual({
      ...limit,
      model_context_window: 400_000,
    })
    await create({ id: 'second', driver: 'codex', config: { homeDir: join(folder, 'second') } })
    expect(JSON.parse((await variablesOf('codex:second', ['CODEX_CONFIG'])).CODEX_CONFIG!)).toEqual(limit)
  })

  it('pass a secret value to the agent', async () => {
    await host.callAsWindow('setAgentSecretSetting', { agentKind: 'cursor', key: 'sdkApiKey', value: 'hush' })
    expect(await variablesOf('cursor', ['CURSOR_API_KEY'])).toEqual({ CURSOR_API_KEY: 'hush' })
  })
})

describe('while the key store is locked', () => {
  const system = new Map<string, string>()
  let isLocked = false
  let locked: TestHost
  beforeAll(async () => {
    locked = await startTestHost({
      agentPath: folder,
      keyStore: {
        read: (name) => Promise.resolve(isLocked ? undefined : system.get(name)),
        write: (name, key) => Promise.resolve(void system.set(name, key)),
      },
    })
    const profile = {
      id: 'work',
      driver: 'gemini',
      config: { homeDir: join(folder, 'work') },
      environment: { TOKEN: secret('hush') },
    }
    await locked.client.post('/api/settings/agent-profiles/command', { kind: 'create', payload: profile })
    await locked.callAsWindow('setAgentSecretSetting', {
      agentKind: 'cursor',
      key: 'sdkApiKey',
      value: 'hush',
    })
    isLocked = true
    await locked.restart()
  })
  afterAll(() => locked.stop())

  it.each([
    ['gemini:work', 'TOKEN'],
    ['cursor', 'CURSOR_API_KEY'],
  ])("%s doesn't start without its key", async (agentKind, name) => {
    isLocked = true
    await locked.restart()
    const inFolder = await addProject(locked.client, folder)
    const begin = () =>
      startConversation(locked.client, {
        projectId: inFolder,
        agentKind,
        config: { model: 'default' },
        prompt: telling([name]),
      })
    const refused = await begin()
    await refused.until('error')
    expect((await refused.history()).thread.errorMessage).toContain('Unlock it')

    isLocked = false
    // This start still fails, because the host doesn't notice by itself that the key store was unlocked. But
    // the failure makes the host ask the key store again, so the next start succeeds.
    await (await begin()).until('error')
    expect(await told(await begin())).toEqual({ [name]: 'hush' })
  })

  it("secrets can't be changed or deleted", async () => {
    isLocked = true
    await locked.restart()
    const before = locked.settings()
    const order = (body: object) =>
      locked.client.post('/api/settings/agent-profiles/command', { instanceId: 'work', ...body })
    const attempts = [
      () =>
        locked.callAsWindow('setAgentSecretSetting', { agentKind: 'cursor', key: 'sdkApiKey', value: '' }),
      () => order({ kind: 'set-environment', environment: {} }),
      () => order({ kind: 'set-environment', environment: { TOKEN: secret(SECRET_MASK) } }),
      () => order({ kind: 'remove' }),
      () => locked.callAsWindow('setSharedSettings', { ...before, agentInstances: {} }),
    ]
    for (const attempt of attempts) await expect(attempt()).rejects.toThrow('Unlock it')
    expect(locked.settings()).toEqual(before)
  })
})

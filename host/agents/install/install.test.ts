import { once } from 'node:events'
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { createServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it, onTestFinished, vi } from 'vitest'
import type { AgentStatusReport } from '../../../renderer/contracts/records/agents/agentStatusReport.ts'
import { openCertificate } from '../../access/certificate.ts'
import { addProject, startConversation } from '../../testing/startConversation.ts'
import {
  type PackageRegistry,
  RUN_PRACTICE_AGENT,
  startPackageRegistry,
} from '../../testing/startPackageRegistry.ts'
import { startTestHost, type TestHost } from '../../testing/startTestHost.ts'
import { latestVersion } from './npm.ts'

const ADAPTER = '@agentclientprotocol/claude-agent-acp'

let host: TestHost
let folder: string
let registry: PackageRegistry

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'quorvane-install-'))
  await mkdir(join(folder, 'bin'))
  registry = await startPackageRegistry()
  vi.stubEnv('npm_config_registry', registry.address)
  vi.stubEnv('npm_config_cache', join(folder, 'cache'))
  vi.stubEnv('npm_config_userconfig', join(folder, 'npmrc'))
  host = await startTestHost({ agentPath: join(folder, 'bin') })
  await host.callAsWindow('setSharedSettings', { ...host.settings(), acpRegistryUrl: registry.indexUrl })
})
afterAll(async () => {
  await host.stop()
  await registry.close()
  vi.unstubAllEnvs()
  await rm(folder, { recursive: true })
})

const publishAdapter = (version: string, more: object = {}, script = RUN_PRACTICE_AGENT) =>
  registry.publish(ADAPTER, version, `export ADAPTER_VERSION=${version}\n${script}`, {
    bin: { 'claude-agent-acp': 'main.sh' },
    optionalDependencies: { 'second-program': '1.0.0' },
    ...more,
  })

const putOnPath = (name: string, script: string) =>
  writeFile(join(folder, 'bin', name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })

async function statusOf(agentKind: string) {
  const { windows } = await host.client.get<AgentStatusReport>('/api/agent-statuses')
  return windows.find(({ kind }) => kind === agentKind)
}

const conversations: Awaited<ReturnType<typeof startConversation>>[] = []

async function runInThread(line: string): Promise<string | undefined> {
  const project = await mkdtemp(join(folder, 'project-'))
  const thread = await startConversation(host.client, {
    projectId: await addProject(host.client, project),
    agentKind: 'claude',
    config: { model: 'quick' },
    prompt: line,
  })
  conversations.push(thread)
  await expect.poll(thread.status).toMatch(/finished|error/)
  return (await thread.lines()).at(-1)
}

it('installs the adapter for a newly installed agent, and keeps it if its update is broken', async () => {
  const started = join(folder, 'started')
  const noteStart = `echo "$ADAPTER_VERSION $CLAUDE_CODE_EXECUTABLE" > '${started}'\n${RUN_PRACTICE_AGENT}`
  const versionThatRuns = async () => {
    expect(await runInThread('files')).toContain('This folder is empty')
    return (await readFile(started, 'utf8')).replace(` ${join(folder, 'bin', 'claude')}\n`, '')
  }
  const update = () => host.client.call('updateAgentBinary', { agentKind: 'claude', envKind: 'posix' })
  registry.publish('second-program', '1.0.0', '')
  expect(await statusOf('claude')).toMatchObject({ installed: false })

  await putOnPath('claude', '')
  await expect
    .poll(() => statusOf('claude'))
    .toMatchObject({ installed: true, requiredRegistryAgentId: 'claude-acp' })
  // The agent can't run without its adapter, a separate package that npm can't find yet.
  expect(await runInThread('files')).toContain('npm failed')
  publishAdapter('1.0.0', {}, noteStart)
  const { threadId, history, until, lines } = conversations[0]!
  const userMessageItemId = (await history()).runtimeItems.find(({ type }) => type === 'user_message')!.id
  const again = { threadId, userMessageItemId, agentKind: 'claude', config: { model: 'quick' }, prompt: '' }
  await host.client.post('/api/threads/start', {
    ...again,
    projectLocation: { kind: 'posix', path: folder },
  })
  await until('finished')
  expect((await lines()).at(-1)).toContain('This folder is empty')

  const answer = await host.client.call('installAcpRegistryAgent', { agentId: 'claude-acp' })
  expect(answer).toMatchObject({ installed: [{ id: 'claude-acp', version: '1.0.0', adapterKind: 'claude' }] })
  expect(await statusOf('claude')).not.toHaveProperty('requiredRegistryAgentId')
  expect(await versionThatRuns()).toBe('1.0.0')
  const copies = join(host.dataDir, 'agents', 'claude')
  expect((await readdir(copies, { recursive: true })).join()).not.toContain('second-program')

  // The host must install the newest version. By default, npm would install the last one that supports this
  // Node.js.
  publishAdapter('2.0.0', { engines: { node: '>=999' } }, noteStart)
  expect(await host.client.call('getLatestAgentVersion', { agentKind: 'claude' })).toEqual({
    version: '2.0.0',
    source: 'npm',
  })
  expect(await update()).toEqual({ ok: true })
  expect(await versionThatRuns()).toBe('2.0.0')

  publishAdapter('3.0.0', {}, 'echo It is broken. >&2; exit 1')
  expect(await update()).toEqual({ ok: false, output: expect.stringContaining('It is broken.') })
  expect(await versionThatRuns()).toBe('2.0.0')
  const versions = async () => (await readdir(copies)).map((name) => name.split('-')[0]).toSorted()
  expect(await versions()).toEqual(['1.0.0', '2.0.0'])

  // Installing a new version must not delete the one that the agents of the threads above are still running.
  publishAdapter('4.0.0')
  expect(await update()).toEqual({ ok: true })
  expect(await versions()).toEqual(['1.0.0', '2.0.0', '4.0.0'])
  await Promise.all(conversations.splice(0).map((thread) => thread.post('close')))
  publishAdapter('5.0.0')
  expect(await update()).toEqual({ ok: true })
  expect(await versions()).toEqual(['4.0.0', '5.0.0'])
})

it('shows all clients that an agent is being installed, and why that failed', async () => {
  const go = join(folder, 'go')
  const install = () => host.client.call('installAcpRegistryAgent', { agentId: 'pi-acp' })
  const publish = (version: string, script: string) =>
    registry.publish('pi-acp', version, `until [ -e '${go}' ]; do sleep 0.1; done\n${script}`, {
      bin: { 'pi-acp': 'main.sh' },
    })
  await putOnPath('pi', '')
  publish('1.0.0', 'echo It is broken. >&2; exit 1')
  const first = install().catch((error: unknown) => error)
  await expect.poll(() => statusOf('pi')).toMatchObject({ isInstalling: true })
  await writeFile(go, '')
  const { message } = (await first) as Error
  expect(message).toContain('It is broken.')
  const failed = await statusOf('pi')
  expect(failed).toMatchObject({ installFailure: message })
  expect(failed).not.toHaveProperty('isInstalling')

  publish('1.0.1', RUN_PRACTICE_AGENT)
  await install()
  expect(await statusOf('pi')).not.toHaveProperty('installFailure')
})

it('offers the terminal interface of an agent that the host has installed', async () => {
  registry.publish('@google/gemini-cli', '1.0.0', RUN_PRACTICE_AGENT, { bin: { gemini: 'main.sh' } })
  await host.client.call('installAcpRegistryAgent', { agentId: 'gemini' })
  const { capabilities } = (await statusOf('gemini'))!
  expect(capabilities.presentationModes).toContain('terminal')
})

it("reports that npm doesn't trust the certificate of its registry", async () => {
  const server = createServer(await openCertificate(folder)).listen(0, '127.0.0.1')
  await once(server, 'listening')
  vi.stubEnv('npm_config_registry', `https://127.0.0.1:${(server.address() as AddressInfo).port}`)
  const place = { folder, signal: new AbortController().signal }
  await expect(latestVersion(ADAPTER, place)).rejects.toThrow("npm doesn't trust the certificate")
  server.close()
  vi.stubEnv('npm_config_registry', registry.address)
})

it.each([
  ['22.9.0', 'Codex needs Node.js 22.15 or newer.'],
  ['22.15.0', 'npm failed'],
])("asks npm for Codex's adapter only if this Node.js can run it (%s)", async (version, failure) => {
  vi.spyOn(process.versions, 'node', 'get').mockReturnValue(version)
  onTestFinished(() => void vi.restoreAllMocks())
  const install = host.client.call('installAcpRegistryAgent', { agentId: 'codex-acp' })
  await expect(install).rejects.toThrow(failure)
})

it('refuses to install an agent that is neither built in nor in the registry', async () => {
  await expect(
    host.client.call('installAcpRegistryAgent', { agentId: 'second-program' }),
  ).rejects.toMatchObject({ status: 404 })
  expect(await host.client.call('updateAgentBinary', { agentKind: 'grok', envKind: 'posix' })).toEqual({
    ok: false,
    strategy: 'unsupported',
  })
})

it("refuses one-off tasks for an agent whose tools can't be disabled", async () => {
  await putOnPath('goose', RUN_PRACTICE_AGENT)
  const agentKind = 'acp-generic:goose'
  await expect.poll(() => statusOf(agentKind)).toMatchObject({ capabilities: { supportsOneShot: false } })
  const errand = {
    agentKind,
    projectLocation: { kind: 'posix', path: folder },
    selection: { model: 'quick' },
    prompt: 'files',
  }
  await expect(host.client.call('generateTitle', errand)).rejects.toMatchObject({
    code: 'one_shot_unsupported',
  })
})

it.each([
  ['prints its end marker', 'kimi', String.raw`printf '\033]777;quorvane-login-complete=n:0\007'`],
  ['exits', 'qwen', 'exit'],
])('detects a newly installed agent when the shell that installed it %s', async (_when, kind, line) => {
  const socket = await host.client.connect()
  const shellId = `install:${kind}`
  await host.client.post('/api/terminal/start', { shellId, projectLocation: { kind: 'posix', path: folder } })
  await putOnPath(kind, RUN_PRACTICE_AGENT)
  await host.client.post(`/api/threads/${encodeURIComponent(shellId)}/terminal/write`, { data: `${line}\r` })
  await socket.next(
    (frame) => frame.type === 'event' && (frame.event as { agentKind?: string }).agentKind === kind,
  )
  expect(await statusOf(kind)).toMatchObject({ installed: true })
})

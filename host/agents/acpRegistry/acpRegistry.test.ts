/*
 * Runs a test host against a local package registry and checks how agents from a registry index
 * are listed, installed, updated, removed and signed in. One host, one registry and one temporary
 * folder serve all tests, so the host's settings and installed agents carry over from one test to
 * the next. A test puts its entries into the index, calls the host through its client, and then
 * compares the answer with the reported status, the settings or the files on disk.
 */
import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdtemp, readdir, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { zipSync } from 'fflate'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import type { AcpRegistryIndex } from '../../../renderer/contracts/records/agents/acpRegistry.ts'
import type { AgentStatusReport } from '../../../renderer/contracts/records/agents/agentStatusReport.ts'
import {
  type PackageRegistry,
  packTar,
  RUN_PRACTICE_AGENT,
  startPackageRegistry,
} from '../../testing/startPackageRegistry.ts'
import { driveThread, script } from '../../testing/driveThread.ts'
import { startTestHost, type TestHost } from '../../testing/startTestHost.ts'
import { REGISTRY_PLATFORM } from './fetchDistribution.ts'

let host: TestHost
let registry: PackageRegistry
let folder: string

/**
 * Sends the current settings along with the new address, so that the other settings keep their
 * values.
 */
const useIndex = (acpRegistryUrl: string) =>
  host.callAsWindow('setSharedSettings', { ...host.settings(), acpRegistryUrl })

// The npm variables are set before the host starts, so npm finds the local registry from the first
// install on. The cache and the user configuration lie in the temporary folder, which keeps the
// developer's own npm setup out of the tests.
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'quorvane-registry-'))
  registry = await startPackageRegistry()
  vi.stubEnv('npm_config_registry', registry.address)
  vi.stubEnv('npm_config_cache', join(folder, 'cache'))
  vi.stubEnv('npm_config_userconfig', join(folder, 'npmrc'))
  host = await startTestHost()
  await useIndex(registry.indexUrl)
})
afterAll(async () => {
  await host.stop()
  await registry.close()
  vi.unstubAllEnvs()
  await rm(folder, { recursive: true })
})

const PROGRAM = `#!/bin/sh\n${RUN_PRACTICE_AGENT}\n`
/**
 * `more` is spread last so that it can replace a default: `{ version }` makes a newer release, and
 * `{ name: 4 }` a damaged entry.
 */
const entry = (id: string, distribution: object, more: object = {}) => ({
  id,
  name: id,
  version: '1.0.0',
  description: 'An agent',
  distribution,
  ...more,
})
const listedIds = async () =>
  (await host.client.call<AcpRegistryIndex>('listAcpRegistry')).agents.map(({ id }) => id)
const install = (agentId: string) => host.client.call('installAcpRegistryAgent', { agentId })

/**
 * The checksum comes from the same bytes that are served, so the download is valid unless `more`,
 * which is spread last, replaces a field such as `sha256` or `cmd`.
 */
function binary(name: string, bytes: Uint8Array, more: object = {}) {
  const sha256 = createHash('sha256').update(bytes).digest('hex')
  return {
    binary: {
      [REGISTRY_PLATFORM]: { archive: registry.serve(name, bytes), cmd: './bin/agent', sha256, ...more },
    },
  }
}

/**
 * Resolves to undefined if the host reports no such agent, which is how a removal is checked.
 */
async function statusOf(agentId: string) {
  const { windows } = await host.client.get<AgentStatusReport>('/api/agent-statuses')
  return windows.find(({ kind }) => kind === `acp-generic:${agentId}`)
}

it("skips damaged entries of the registry's index, and keeps the last valid index", async () => {
  const npx = { npx: { package: 'a' } }
  // Of these five items, a single `good` without a website may remain. Neither the `javascript:`
  // address nor the duplicate id may get through, and an id like `../out` would lead out of a
  // folder named after it.
  registry.list([
    entry('good', npx, { website: 'javascript:alert(1)' }),
    null,
    entry('../out', npx),
    entry('nameless', npx, { name: 4 }),
    entry('good', npx),
  ])
  expect((await host.client.call<AcpRegistryIndex>('listAcpRegistry')).agents).toEqual([entry('good', npx)])

  // This isn't JSON, so the list has to come from the index that was read before.
  registry.serve('index.json', '<html>')
  expect(await listedIds()).toEqual(['good'])

  await useIndex('http://example.invalid/index.json')
  await expect(listedIds()).rejects.toThrow('only over https')
  // Later tests share this host and need the working index again.
  await useIndex(registry.indexUrl)
})

it('keeps an installed agent if its update is broken or interrupted', async () => {
  function offer(version: string, script = RUN_PRACTICE_AGENT) {
    registry.publish('@makers/scout', version, script, { bin: { scout: 'main.sh' } })
    registry.list([entry('scout', { npx: { package: `@makers/scout@${version}` } }, { version })])
  }
  const update = () =>
    host.client.call('updateAgentBinary', { agentKind: 'acp-generic:scout', envKind: 'posix' })
  offer('1.2.0')
  expect(await install('scout')).toMatchObject({
    installed: [{ id: 'scout', version: '1.2.0', installKind: 'generic' }],
  })

  offer('2.0.0', 'echo It is broken. >&2; exit 1')
  expect(await update()).toEqual({ ok: false, output: expect.stringContaining('It is broken.') })
  // The slow version creates this file when it runs and then sleeps without answering. Waiting for
  // the file makes sure that the restart hits the update midway.
  const started = join(folder, 'started')
  offer('2.0.0-slow', `touch '${started}'; exec sleep 60`)
  // The handler is attached right away because the restart may reject the call before it is
  // awaited. A rejection and a reported failure then look the same below.
  const interrupted = update().catch(() => ({ ok: false }))
  await expect.poll(() => existsSync(started)).toBe(true)
  await host.restart()
  expect(await interrupted).toMatchObject({ ok: false })
  await host.client.call('refreshAgentStatuses', {
    wslDistros: [],
    scope: { agentKinds: ['acp-generic:scout'] },
  })
  // The established session shows that version 1.2.0 still runs, not just that it is still
  // recorded.
  expect(await statusOf('scout')).toMatchObject({ version: '1.2.0', acpSessionEstablished: true })

  offer('2.0.1')
  await host.client.call('updateAcpRegistryAgent', { agentId: 'scout' })
  expect(await statusOf('scout')).toMatchObject({ version: '2.0.1' })
  expect(host.settings().acpRegistryInstalledAgents).toMatchObject({ scout: { version: '2.0.1' } })

  expect(await host.client.call('removeAcpRegistryAgent', { agentId: 'scout' })).toEqual({ installed: [] })
  expect(await statusOf('scout')).toBeUndefined()
  // Nothing may be left over from the broken and the interrupted update either.
  expect(await readdir(join(host.dataDir, 'agents', 'registry'))).toEqual([])
  await expect(host.client.call('removeAcpRegistryAgent', { agentId: '..' })).rejects.toMatchObject({
    status: 404,
  })
})

it('refuses downloads that are unverified or write outside of their folder', async () => {
  // Every archive below carries a program that creates this file, so its absence at the end proves
  // that none of them was run.
  const ran = join(folder, 'ran')
  const telltale = `#!/bin/sh\ntouch '${ran}'\n`
  const archive = packTar({ 'bin/agent': telltale })
  const cases: [distribution: object, reason: string][] = [
    [binary('a.tgz', archive, { sha256: undefined }), 'Get it from https://makers.example'],
    [binary('a.tgz', archive, { sha256: '00' }), 'its checksum differs'],
    [binary('a.tgz', archive, { cmd: '/bin/sh' }), 'outside'],
    [binary('a.tgz', archive, { archive: 'http://example.invalid/a.tgz' }), 'only over https'],
    [binary('b.tgz', packTar({ 'bin/agent': telltale, '../out': '' })), 'could not be unpacked'],
    [binary('b.zip', zipSync({ 'bin/agent': Buffer.from(telltale), '../out': Buffer.from('') })), 'outside'],
    [{ npx: { package: 'git+https://makers.example/agent' } }, 'no valid package name'],
    [{ npx: { package: '--global' } }, 'no valid package name'],
    [{ uvx: { package: 'agent' } }, 'needs uvx'],
  ]
  for (const [distribution, reason] of cases) {
    registry.list([entry('shady', distribution, { website: 'https://makers.example' })])
    await expect(install('shady')).rejects.toThrow(reason)
  }
  expect(existsSync(ran)).toBe(false)
  // The folder itself remains after the failed installs, but it must be empty: `readdir` would
  // throw if it were missing.
  expect(await readdir(join(host.dataDir, 'agents', 'registry', 'shady'))).toEqual([])
})

it('installs an agent from a zip file', async () => {
  // The zip is built from bare bytes without a file mode, so the session below also depends on the
  // unpacked program being executable.
  registry.list([entry('zipped', binary('c.zip', zipSync({ 'bin/agent': Buffer.from(PROGRAM) })))])
  await install('zipped')
  expect(await statusOf('zipped')).toMatchObject({ acpSessionEstablished: true })
})

it('signs in through the agent or with a key, signs out, and keeps the key secret', async () => {
  const env = { PRACTICE_ACCOUNT: join(folder, 'account') }
  registry.list([entry('locked', binary('d.tar.gz', packTar({ 'bin/agent': PROGRAM }), { env }))])
  await install('locked')
  const agentKind = 'acp-generic:locked'
  const authState = async () => (await statusOf('locked'))?.authState
  const setKey = (environment: Record<string, string>) =>
    host.client.call('setAcpRegistryAgentAuth', { agentId: 'locked', environment })
  expect(await authState()).toBe('missing')

  await host.client.call('authenticateAcpAgent', { agentKind, methodId: 'account' })
  expect(await authState()).toBe('authenticated')
  const thread = await driveThread(host.client, script({ say: 'Hello' }), { agentKind })
  await thread.until('finished')
  await host.client.call('logoutAcpAgent', { agentKind })
  expect(await authState()).toBe('missing')
  // The thread's agent is still running, and must not continue with the account that was signed out.
  await thread.send(script({ say: 'Hello again' }))
  await thread.until('error')

  // `NODE_OPTIONS` changes how any Node program starts, so only variables that the agent asks for
  // are accepted.
  await expect(setKey({ NODE_OPTIONS: '--inspect' })).rejects.toThrow('does not ask for NODE_OPTIONS')
  await setKey({ PRACTICE_KEY: 'open-sesame' })
  expect(await authState()).toBe('authenticated')
  // Searching the serialized values finds the key at any depth, including inside a longer message.
  expect(JSON.stringify([await statusOf('locked'), host.settings(), host.log])).not.toContain('open-sesame')
  await setKey({ PRACTICE_KEY: '' })
  expect(await authState()).toBe('missing')
})

import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import type { AgentStatusReport } from '../../../renderer/contracts/records/agents/agentStatusReport.ts'
import { clearFolder } from '../../testing/clearFolder.ts'
import { RUN_PRACTICE_AGENT } from '../../testing/startPackageRegistry.ts'
import { startTestHost, type TestHost } from '../../testing/startTestHost.ts'

let host: TestHost
const folder = mkdtempSync(join(tmpdir(), 'quorvane-own-'))
const TUI = 'config/opencode/tui.json'
const write = (path: string, text: string) => {
  mkdirSync(dirname(join(folder, path)), { recursive: true })
  writeFileSync(join(folder, path), text, { mode: 0o755 })
}
const env = { kind: 'native' } as const
const manage = (action: string, target?: string) =>
  host.client.call('manageAgentPlugins', { agentKind: 'opencode', env, action, target })

beforeAll(async () => {
  vi.stubEnv('XDG_DATA_HOME', join(folder, 'data'))
  vi.stubEnv('XDG_CONFIG_HOME', join(folder, 'config'))
  vi.stubEnv('CODEX_HOME', join(folder, 'codex'))
  write('data/opencode/auth.json', '{"deepseek":{"type":"api","key":"hush"}}')
  write(
    'bin/opencode',
    `#!/bin/sh
case "$1 $2" in
  "auth logout") [ "$3" = deepseek ] && echo '{}' > "$XDG_DATA_HOME/opencode/auth.json" || { printf '\\033[91mError: \\033[0mUnknown provider\\n│\\n└  Done\\n'; exit 1; } ;;
  "plugin --global") echo "{\\"plugin\\":[\\"$3\\"]}" > "$XDG_CONFIG_HOME/opencode/tui.json" ;;
  *) ${RUN_PRACTICE_AGENT} ;;
esac`,
  )
  write('data/kilo/auth.json', '{"kilo":{"type":"oauth","access":"hush"}}')
  write('bin/kilocode', `#!/bin/sh\n${RUN_PRACTICE_AGENT}`)
  host = await startTestHost({ agentPath: join(folder, 'bin') })
})
afterAll(async () => {
  await host.stop()
  vi.unstubAllEnvs()
  clearFolder(folder)
})

it("lists the accounts of OpenCode and Kilo Code without their keys, and signs out of OpenCode's", async () => {
  const accounts = async (agentKind = 'opencode') => {
    await host.client.call('refreshAgentStatuses', { scope: { agentKinds: [agentKind] } })
    const { windows } = await host.client.get<AgentStatusReport>('/api/agent-statuses')
    return windows.find(({ kind }) => kind === agentKind)?.providerMetadata?.connectedProviders
  }
  expect(await accounts('acp-generic:kilo')).toEqual([{ id: 'kilo', label: 'kilo', detail: 'Subscription' }])
  expect(await accounts()).toEqual([{ id: 'deepseek', label: 'deepseek', detail: 'API key' }])
  const signOut = (credentialId: string) =>
    host.client.call('manageAgentCredentials', {
      agentKind: 'opencode',
      env,
      action: 'remove',
      credentialId,
    })
  await expect(signOut('other')).rejects.toThrow('Unknown provider')
  await expect(signOut('--help')).rejects.toMatchObject({ status: 400 })
  await signOut('deepseek')
  expect(await accounts()).toEqual([])
})

it("removes a plugin from OpenCode's configuration without changing the rest", async () => {
  write('config/opencode/opencode.jsonc', '{\n  // Mine\n  "plugin": ["a@1.0.0", "b",],\n}\n')
  write(TUI, '{"theme":"a@1.0.0","plugin":[["a@1.0.0",{"x":1}]]}')
  expect(await manage('list')).toMatchObject({
    packages: [
      { target: 'a@1.0.0', version: '1.0.0', server: true, terminal: true },
      { target: 'b', server: true, terminal: false },
    ],
  })
  expect(await manage('remove', 'a@1.0.0')).toMatchObject({ packages: [{ target: 'b' }] })
  expect(readFileSync(join(folder, 'config/opencode/opencode.jsonc'), 'utf8')).toBe(
    '{\n  // Mine\n  "plugin": ["b",],\n}\n',
  )
  expect(JSON.parse(readFileSync(join(folder, TUI), 'utf8'))).toEqual({ theme: 'a@1.0.0', plugin: [] })
  expect(await manage('install', 'c@2.0.0')).toMatchObject({
    packages: [{ target: 'b' }, { target: 'c@2.0.0' }],
  })
})

it("reads the defaults from Codex's own configuration", async () => {
  write('codex/config.toml', 'model = "gpt"\n[agents]\nmax_concurrent_threads_per_session = 3\n')
  const read = (agentKind: string) => host.client.call('getAgentConfigDefaults', { agentKind })
  expect(await read('codex')).toEqual({ defaults: { parentModel: 'gpt', maxSubagents: '3' } })
  await expect(read('claude')).rejects.toMatchObject({ code: 'not_found' })
})

import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { callHost, readBridge } from '../../runtime/bridge.ts'
import { setRemoteBridgeClient } from './boundHost.ts'
import { installRemoteBridge } from './hostApi.ts'
import { shellOwnerFor, shellOwnerOf, shellOwners } from '../../runtime/routing/shellOwners.ts'

const open = vi.fn()

beforeAll(() => {
  vi.stubGlobal('navigator', { userAgent: 'Mozilla/5.0 (iPhone)' })
  vi.stubGlobal('window', { open })
  installRemoteBridge({ hostSettingsWriteThrough: false })
})
afterAll(() => {
  vi.unstubAllGlobals()
  delete globalThis.quorvane
})

it.each([
  'readClientDraftFile',
  'getProfileIdentity',
  'setGlobalShortcutsSuspended',
  'openPluginsFolder',
  'closeSideChatPanel',
] as const)('lacks %s, so that screens do without it', async (name) => {
  expect(readBridge()).not.toHaveProperty(name)
  await expect(callHost(name, ...([] as never))).rejects.toThrow('available in this window')
})

it('says what only a desktop can do', async () => {
  await expect(callHost('sshConnect', {} as never)).rejects.toThrow('require the Quorvane desktop app')
})

it.each(['javascript:alert(1)', 'data:text/html,<script>', 'file:///etc/passwd', 'vscode://x', 'no address'])(
  'does not open %s',
  async (address) => {
    await expect(callHost('openExternal', address as never)).rejects.toThrow("can't be opened")
    expect(open).not.toHaveBeenCalled()
  },
)

it('lets calls wait for a host, and tells what system it runs on', async () => {
  const profileDevices = vi.fn(async () => ['phone'])
  const devices = callHost('getProfileDevices')
  expect(readBridge()!.platform).toBe('darwin')
  setRemoteBridgeClient({
    client: { profileDevices } as never,
    connectionKey: 'desk',
    platform: 'win32',
  })
  expect(await devices).toEqual(['phone'])
  expect(readBridge()!.platform).toBe('win32')
  setRemoteBridgeClient(undefined)
})

it('sends what is typed to the host that runs the shell, whichever is bound by then', async () => {
  const bind = (connectionKey: string) => setRemoteBridgeClient({ client: {} as never, connectionKey })
  bind('desk')
  await shellOwners.start('shell:1', shellOwnerFor('paired', 'desk'), async () => undefined)
  bind('laptop')
  expect(shellOwnerOf('shell:1')).toBe('desk')
  setRemoteBridgeClient(undefined)
})

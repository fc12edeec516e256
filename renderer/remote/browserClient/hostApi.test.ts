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
] as const)('does not offer %s in a browser', async (name) => {
  expect(readBridge()).not.toHaveProperty(name)
  await expect(callHost(name, ...([] as never))).rejects.toThrow('available in this window')
})

it('explains that SSH connections require the desktop app', async () => {
  await expect(callHost('sshConnect', {} as never)).rejects.toThrow('require the Quorvane desktop app')
})

it.each(['javascript:alert(1)', 'data:text/html,<script>', 'file:///etc/passwd', 'vscode://x', 'no address'])(
  'does not open the address "%s"',
  async (address) => {
    await expect(callHost('openExternal', address as never)).rejects.toThrow("can't be opened")
    expect(open).not.toHaveBeenCalled()
  },
)

it('delays calls until a host is connected, and then reports the platform of that host', async () => {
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

it('keeps a shell with the host that runs it when the page switches to another host', async () => {
  const bind = (connectionKey: string) => setRemoteBridgeClient({ client: {} as never, connectionKey })
  bind('desk')
  await shellOwners.start('shell:1', shellOwnerFor('paired', 'desk'), async () => undefined)
  bind('laptop')
  expect(shellOwnerOf('shell:1')).toBe('desk')
  setRemoteBridgeClient(undefined)
})

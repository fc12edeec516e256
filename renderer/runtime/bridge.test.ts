import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { callHost, devicePlatform, readBridge } from './bridge.ts'
import {
  getClientRuntime,
  hasClientCapability,
  installBrowserClientRuntime,
  isBrowserHost,
  updateHostCapabilities,
} from './clientRuntime.ts'
import { fillRuntimePorts } from './ports.ts'
import type { RemoteRouteHost } from './routing/routeHost.ts'
import { parseRemoteEntityId, remoteThreadId } from './values/remoteIds.ts'

const host = {
  arch: 'web',
  platform: 'linux',
  interruptThread: vi.fn(async () => 'here'),
  onSupervisorEvent: vi.fn(() => () => undefined),
}

it('knows nothing of a host before there is one', () => {
  expect(readBridge()).toBeUndefined()
  expect([isBrowserHost(), hasClientCapability('localBackend')]).toEqual([false, false])
  expect(() => getClientRuntime()).toThrow('Quorvane client runtime is not installed.')
})

describe('in the browser client', () => {
  beforeEach(() => {
    vi.clearAllMocks()
    globalThis.quorvane = host
    installBrowserClientRuntime(host)
  })
  afterEach(() => {
    globalThis.quorvane = undefined
    fillRuntimePorts({ routeHost: null })
  })

  it('offers what the host has, under its names', () => {
    const bridge = readBridge()!
    expect(bridge.platform).toBe('linux')
    expect(Object.keys(bridge)).toEqual(Object.keys(host))
    expect('gitStage' in bridge).toBe(false)
    expect(Reflect.set(bridge, 'platform', 'win32')).toBe(false)
  })

  it("tells the keys of the user's device from the host's system", () => {
    vi.stubGlobal('navigator', { userAgent: 'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7)' })
    expect([devicePlatform(), readBridge()!.platform]).toEqual(['darwin', 'linux'])
    vi.unstubAllGlobals()
  })

  it('hands a call of our own to the host as it was made', async () => {
    const payload = { threadId: 't1', extra: true }
    expect(await callHost('interruptThread', payload)).toBe('here')
    expect(host.interruptThread).toHaveBeenCalledWith(payload)
  })

  it("sends a paired host's calls there, and never here", async () => {
    const interruptThread = vi.fn(async () => 'there')
    fillRuntimePorts({ routeHost: pairedHost({ interruptThread }) })
    expect(await callHost('interruptThread', { threadId: remoteThreadId('mac', 't1') })).toBe('there')
    expect(interruptThread).toHaveBeenCalledWith({ threadId: 't1' })
    expect(host.interruptThread).not.toHaveBeenCalled()
  })

  it('rejects, rather than throws, what cannot be called', async () => {
    const missing = callHost('gitStageAll', { projectLocation: { kind: 'posix', path: '/' } })
    await expect(missing).rejects.toThrow("This isn't available in this window.")
    await expect(readBridge()!.interruptThread!({ threadId: 7 as unknown as string })).rejects.toThrow(
      'threadId',
    )
    expect(host.interruptThread).not.toHaveBeenCalled()
  })

  it('follows the capabilities of the host that serves it', () => {
    const before = readBridge()!
    expect(readBridge()!.interruptThread).toBe(before.interruptThread)
    updateHostCapabilities({ ssh: true, osNotifications: true })
    expect(readBridge()!.interruptThread).not.toBe(before.interruptThread)
    // The host's machine supports SSH, but a browser has no back end of its own that could connect.
    expect([hasClientCapability('osNotifications'), hasClientCapability('nativeSsh')]).toEqual([true, false])
    updateHostCapabilities({ ssh: 'yes', osNotifications: true })
    expect(hasClientCapability('osNotifications')).toBe(false)
  })
})

function pairedHost(client: object): RemoteRouteHost {
  return {
    resolveThreadOwner: (id) => parseRemoteEntityId(id, 'thread'),
    resolveProjectOwner: () => undefined,
    resolveDesktopOwner: () => undefined,
    withClient: (_desktopId, operation) => operation(client as Parameters<typeof operation>[0]),
  }
}

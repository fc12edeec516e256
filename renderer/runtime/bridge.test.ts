/*
 * Checks what `readBridge` exposes of a window's host and where `callHost` sends a call. Before
 * each browser test, a fake host becomes both the global and the installed client runtime, and one
 * test adds a paired host through the `routeHost` port. The two `interruptThread` stubs resolve
 * with different words, so the result shows which host answered. The test outside the `describe`
 * has to run first, because the cleanup clears the global and the port but doesn't uninstall the
 * runtime.
 */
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

// With neither global set, `readBridge` returns before it asks for the runtime, which would throw
// at this point.
it('has no host and no capabilities before the client runtime is installed', () => {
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

  it('exposes only what the host provides, and makes it read-only', () => {
    const bridge = readBridge()!
    expect(bridge.platform).toBe('linux')
    expect(Object.keys(bridge)).toEqual(Object.keys(host))
    expect('gitStage' in bridge).toBe(false)
    // The proxy's `set` trap returns false. `Reflect.set` passes that on, whereas a plain
    // assignment would throw a TypeError in a module.
    expect(Reflect.set(bridge, 'platform', 'win32')).toBe(false)
  })

  it("distinguishes the platform of the user's device from that of the host", () => {
    vi.stubGlobal('navigator', { userAgent: 'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7)' })
    expect([devicePlatform(), readBridge()!.platform]).toEqual(['darwin', 'linux'])
    vi.unstubAllGlobals()
  })

  it('passes a call to the host with an unchanged payload', async () => {
    const payload = { threadId: 't1', extra: true }
    expect(await callHost('interruptThread', payload)).toBe('here')
    expect(host.interruptThread).toHaveBeenCalledWith(payload)
  })

  it("sends calls for a paired host's thread to that host only", async () => {
    const interruptThread = vi.fn(async () => 'there')
    fillRuntimePorts({ routeHost: pairedHost({ interruptThread }) })
    // Routing takes the owner `mac` out of the id, so the paired host receives plain `t1`.
    expect(await callHost('interruptThread', { threadId: remoteThreadId('mac', 't1') })).toBe('there')
    expect(interruptThread).toHaveBeenCalledWith({ threadId: 't1' })
    expect(host.interruptThread).not.toHaveBeenCalled()
  })

  it('returns a rejected promise for missing methods and invalid arguments', async () => {
    const missing = callHost('gitStageAll', { projectLocation: { kind: 'posix', path: '/' } })
    await expect(missing).rejects.toThrow("This isn't available in this window.")
    // This bypasses `callHost`, so the wrapper itself has to turn the invalid argument into a
    // rejection. A synchronous throw would escape before `rejects` gets a promise.
    await expect(readBridge()!.interruptThread!({ threadId: 7 as unknown as string })).rejects.toThrow(
      'threadId',
    )
    expect(host.interruptThread).not.toHaveBeenCalled()
  })

  it("updates its methods and capabilities when the host's capabilities change", () => {
    const before = readBridge()!
    // Wrappers are cached per runtime object. The same function twice shows the cache works, and a
    // different one after the update shows that the runtime was replaced.
    expect(readBridge()!.interruptThread).toBe(before.interruptThread)
    updateHostCapabilities({ ssh: true, osNotifications: true })
    expect(readBridge()!.interruptThread).not.toBe(before.interruptThread)
    // The host's machine supports SSH, but a browser has no back end of its own that could connect.
    expect([hasClientCapability('osNotifications'), hasClientCapability('nativeSsh')]).toEqual([true, false])
    // One value of the wrong type invalidates the whole update, so `osNotifications` is off
    // although it was sent as true.
    updateHostCapabilities({ ssh: 'yes', osNotifications: true })
    expect(hasClientCapability('osNotifications')).toBe(false)
  })
})

/**
 * Only thread ids can lead to this host, because the other two lookups find no owner. The client
 * is handed over whichever desktop is asked for.
 */
function pairedHost(client: object): RemoteRouteHost {
  return {
    resolveThreadOwner: (id) => parseRemoteEntityId(id, 'thread'),
    resolveProjectOwner: () => undefined,
    resolveDesktopOwner: () => undefined,
    withClient: (_desktopId, operation) => operation(client as Parameters<typeof operation>[0]),
  }
}

import { CLIENT_RUNTIME_VERSION } from '../contracts/shell/shellHost.ts'
import {
  DEFAULT_HOST_CAPABILITIES,
  HostCapabilitiesSchema,
  type HostCapabilities,
} from '../contracts/records/hosts/hostCapabilities.ts'
import { HostCallUnavailableError } from './hostCallUnavailable.ts'
import { hasHostBridge, type HostObject } from './hostObjects.ts'
import { InvokeHostTransport, installHostTransport } from './hostTransport.ts'
import { isCompactLayout } from './values/viewport.ts'

export type ClientTransportKind = 'desktop-backend-host' | 'remote-http-websocket'

/** What this window supports. Views check this before they offer a feature. */
export interface ClientCapabilities {
  localBackend: boolean
  manageRemoteEnvironments: boolean
  nativeAppUpdates: boolean
  nativeShell: boolean
  nativeSsh: boolean
  nativeBrowserWebContents: boolean
  osNotifications: boolean
}

/** How this window reaches its host. The entry module installs the only instance before anything renders. */
export interface ClientRuntime {
  readonly version: number
  readonly host: 'desktop-shell' | 'browser'
  readonly surface: 'adaptive'
  readonly transport: ClientTransportKind
  readonly capabilities: Readonly<ClientCapabilities>
  readonly hostCapabilities: HostCapabilities
  /** The functions that call the host's procedures, by name. */
  readonly procedures: HostObject
  /**
   * What the window gets from its host in addition to the procedures, by name, such as the functions of the
   * desktop shell.
   */
  readonly native: HostObject
}

type HostTraits = Pick<ClientCapabilities, 'nativeShell' | 'localBackend' | 'nativeAppUpdates'>

let installed: ClientRuntime | undefined

export function getClientRuntime(): ClientRuntime {
  if (installed) return installed
  if (globalThis.quorvane) return runtimeOfHostObject(globalThis.quorvane)
  throw new Error('Quorvane client runtime is not installed.')
}

export function hasClientCapability(name: keyof ClientCapabilities): boolean {
  return currentRuntime()?.capabilities[name] ?? false
}

export function isBrowserHost(): boolean {
  return currentRuntime()?.host === 'browser'
}

/** Whether the window reaches its host like any paired client, because it has no back end of its own. */
export function isRemoteHttpWebsocketTransport(): boolean {
  if (!globalThis.quorvaneHost && !globalThis.quorvane) return false
  return currentRuntime()?.transport === 'remote-http-websocket'
}

/** Whether this is the browser-served client in its phone layout. */
export function isCompactBrowserClient(): boolean {
  return hasHostBridge() && isBrowserHost() && isCompactLayout()
}

/**
 * Installs the runtime of the browser-served client. `bridge` implements the procedures and replaces the
 * shell's functions.
 */
export function installBrowserClientRuntime(bridge: HostObject): void {
  installHostTransport(
    new InvokeHostTransport(async (procedure, args) => {
      const member = bridge[procedure]
      if (typeof member !== 'function') throw new HostCallUnavailableError(procedure)
      return (await member.apply(bridge, args)) as unknown
    }, DEFAULT_HOST_CAPABILITIES),
  )
  installClientRuntime(
    createClientRuntime({
      host: 'browser',
      transport: 'remote-http-websocket',
      traits: { nativeShell: false, localBackend: false, nativeAppUpdates: false },
      hostCapabilities: DEFAULT_HOST_CAPABILITIES,
      procedures: bridge,
      native: bridge,
    }),
  )
}

export function createClientRuntime(parts: {
  host: ClientRuntime['host']
  transport: ClientTransportKind
  traits: HostTraits
  hostCapabilities: unknown
  procedures: HostObject
  native: HostObject
}): ClientRuntime {
  const { host, transport, traits, procedures, native } = parts
  const hostCapabilities = readHostCapabilities(parts.hostCapabilities)
  return {
    version: CLIENT_RUNTIME_VERSION,
    host,
    surface: 'adaptive',
    transport,
    capabilities: deriveCapabilities(hostCapabilities, traits),
    hostCapabilities,
    procedures,
    native,
  }
}

export function installClientRuntime(runtime: ClientRuntime): void {
  checkClientRuntimeVersion(runtime.version)
  installed = runtime
}

/** Throws if this client doesn't support the version that the desktop shell was built for. */
export function checkClientRuntimeVersion(version: unknown): void {
  if (version !== CLIENT_RUNTIME_VERSION) {
    throw new Error(`Unsupported client runtime version: ${String(version)}`)
  }
}

/**
 * Stores what the window's host supports. Call when another host serves the window, or when the host declares
 * other capabilities.
 */
export function updateHostCapabilities(declared: unknown): void {
  if (installed?.transport !== 'remote-http-websocket') return
  const hostCapabilities = readHostCapabilities(declared)
  const capabilities = deriveCapabilities(hostCapabilities, installed.capabilities)
  installed = { ...installed, hostCapabilities, capabilities }
}

function currentRuntime(): ClientRuntime | undefined {
  return installed || globalThis.quorvane ? getClientRuntime() : undefined
}

/** Creates a runtime for calls that are made before the entry module has installed one. */
function runtimeOfHostObject(host: HostObject): ClientRuntime {
  const isBrowser = host.arch === 'web' || host.appVersion === 'remote'
  return createClientRuntime({
    host: isBrowser ? 'browser' : 'desktop-shell',
    transport: isBrowser ? 'remote-http-websocket' : 'desktop-backend-host',
    traits: {
      nativeShell: !isBrowser,
      localBackend: !isBrowser,
      nativeAppUpdates: !isBrowser && 'checkForUpdate' in host,
    },
    hostCapabilities: isBrowser ? undefined : host.hostCapabilities,
    procedures: host,
    native: host,
  })
}

/**
 * Returns the capabilities that a host declares. If any part is invalid, returns only the defaults, since a
 * mixture of both might describe no real host.
 */
export function readHostCapabilities(declared: unknown): HostCapabilities {
  const parsed = HostCapabilitiesSchema.safeParse(declared)
  return parsed.success ? parsed.data : DEFAULT_HOST_CAPABILITIES
}

function deriveCapabilities(host: HostCapabilities, traits: HostTraits): ClientCapabilities {
  const { localBackend, nativeAppUpdates, nativeShell } = traits
  return {
    localBackend,
    manageRemoteEnvironments: true,
    nativeAppUpdates,
    nativeShell,
    nativeSsh: localBackend && host.ssh,
    nativeBrowserWebContents: localBackend && host.browserPanel,
    osNotifications: host.osNotifications,
  }
}

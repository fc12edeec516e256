import {
  checkProcedureMapVersion,
  createProcedureFunctions,
  procedureInvocation,
  procedurePayloadFromArgs,
  type ProcedureName,
} from '../contracts/procedures/catalogue.ts'
import { StandaloneAttachInfoSchema, type StandaloneAttachInfo } from '../contracts/records/hosts/attach.ts'
import { readSettingsCopy } from '../contracts/settings/settingsCopy.ts'
import type { SharedSettings } from '../contracts/settings/sharedSettings.ts'
import type { ShellHost } from '../contracts/shell/shellHost.ts'
import {
  checkClientRuntimeVersion,
  createClientRuntime,
  installClientRuntime,
  readHostCapabilities,
} from './clientRuntime.ts'
import type { HostObject } from './hostObjects.ts'
import {
  installHostTransport,
  InvokeHostTransport,
  requestHostProcedure,
  type HostEventListener,
} from './hostTransport.ts'
import { setManagedImageReadinessHost } from './images/managedImageReadiness.ts'
import { bindManagedIpcTransport } from './managed/discovery.ts'
import { getManagedLoopbackHost, subscribeManagedLoopbackHost } from './managed/loopbackHost.ts'
import { ManagedHostTransport } from './managed/ManagedHostTransport.ts'
import { ManagedIpcTransport } from './managed/ManagedIpcTransport.ts'
import { isRoutableProcedure } from './routing/entries.ts'
import { routeProcedureCall } from './routing/route.ts'

export type DesktopAttachMode = { kind: 'managed' } | { kind: 'attached'; attach: StandaloneAttachInfo }

/** Returns whether a desktop window is served by its own back end or attached to a standalone server. */
export async function resolveDesktopAttachMode(host: HostObject): Promise<DesktopAttachMode> {
  const answer = await (host as Partial<ShellHost>).getStandaloneAttachInfo?.()
  return answer == null ? { kind: 'managed' } : { kind: 'attached', attach: readAttachInfo(answer) }
}

/**
 * The desktop shell can't report the usage of AI providers, so the window asks its host, like a paired
 * client.
 */
const usageFunctions: HostObject = {
  getProviderUsage: (request: unknown) => requestHostProcedure('getProviderUsage', [request]),
  refreshProviderUsage: (request: unknown) => requestHostProcedure('refreshProviderUsage', [request]),
}

const hasUpdater = (shell: ShellHost) => 'checkForUpdate' in shell

/** Installs the runtime without connecting to the back end, which `startManagedLoopback` does later. */
export function installManagedDesktopRuntime(host: HostObject): void {
  const shell = requireFittingShell(host)
  const hostCapabilities = readHostCapabilities(shell.hostCapabilities)
  const ipc = new ManagedIpcTransport(shell)
  bindManagedIpcTransport(ipc)
  const transport = installHostTransport(new ManagedHostTransport(ipc, hostCapabilities))
  installClientRuntime(
    createClientRuntime({
      host: 'desktop-shell',
      transport: 'desktop-backend-host',
      traits: { nativeShell: true, localBackend: true, nativeAppUpdates: hasUpdater(shell) },
      hostCapabilities,
      procedures: createProcedureFunctions(requestHostProcedure),
      native: {
        ...usageFunctions,
        ...host,
        onSupervisorEvent: (listener: HostEventListener) => transport.subscribeEvents(listener),
      },
    }),
  )
  bindManagedImageReadiness(shell)
}

/**
 * Installs the runtime of a window that is attached to a standalone server. The server's events arrive over a
 * separate socket, like those of any paired host.
 */
export function installAttachedDesktopRuntime(host: HostObject, attach: unknown): void {
  const shell = requireFittingShell(host)
  const hostCapabilities = readHostCapabilities(readAttachInfo(attach).capabilities)
  installHostTransport(
    new InvokeHostTransport((name, args) => invokeAttached(shell, name, args), hostCapabilities),
  )
  installClientRuntime(
    createClientRuntime({
      host: 'desktop-shell',
      transport: 'remote-http-websocket',
      traits: { nativeShell: true, localBackend: false, nativeAppUpdates: hasUpdater(shell) },
      hostCapabilities,
      procedures: createProcedureFunctions(requestHostProcedure),
      native: { ...usageFunctions, ...host, onSupervisorEvent: () => () => undefined },
    }),
  )
}

/**
 * Whether the call has to be answered by the standalone server to which the window is attached. The window
 * shows that server's web pages and its user's profile, neither of which the shell's own host has.
 */
const isOfAttachedHost = (name: string) => /^(?:browser|getProfile|setProfile)/.test(name)

async function invokeAttached(shell: ShellHost, name: string, args: readonly unknown[]): Promise<unknown> {
  if (isRoutableProcedure(name)) {
    const decision = routeProcedureCall(name, procedurePayloadFromArgs(name, args))
    if (decision.kind === 'remote') return decision.result
  }
  // Read the settings from web storage, like a page in a browser does. It contains the page's own settings
  // and a copy of the server's. The shell's own host has neither.
  if (name === 'getSharedSettings') return readSettingsCopy()
  if (isOfAttachedHost(name)) {
    const { boundHostFunctions } = await import('../remote/browserClient/boundHostFunctions.ts')
    const call = (boundHostFunctions as HostObject)[name]
    if (typeof call === 'function') return call(...args)
  }
  if (name !== 'setSharedSettings')
    return shell.invokeProcedure(procedureInvocation(name as ProcedureName, args))
  const [{ getRemoteBridgeClient }, { pushDesktopSettings }] = await Promise.all([
    import('../remote/browserClient/boundHost.ts'),
    import('../remote/browserClient/settingsMirror.ts'),
  ])
  return pushDesktopSettings(
    getRemoteBridgeClient(),
    procedurePayloadFromArgs(name, args) as Partial<SharedSettings>,
  )
}

function bindManagedImageReadiness(shell: ShellHost): void {
  const follow = () => setManagedImageReadinessHost(getManagedLoopbackHost() ?? undefined)
  subscribeManagedLoopbackHost(follow)
  shell.onBackendSupervisorReset(() => {
    setManagedImageReadinessHost(undefined)
    follow()
  })
}

function requireFittingShell(host: HostObject): ShellHost {
  checkClientRuntimeVersion(host.clientRuntimeVersion)
  checkProcedureMapVersion(host.ipcProcedureMapVersion)
  return host as unknown as ShellHost
}

function readAttachInfo(attach: unknown): StandaloneAttachInfo {
  const read = StandaloneAttachInfoSchema.safeParse(attach)
  if (!read.success) throw new Error('Invalid standalone attach configuration.')
  return read.data
}

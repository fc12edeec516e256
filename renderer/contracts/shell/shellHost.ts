import type { ProcedureInvocation } from '../procedures/catalogue.ts'
import type { StandaloneAttachInfo } from '../records/hosts/attach.ts'
import type { HostCapabilities } from '../records/hosts/hostCapabilities.ts'
import type { HttpBridgeFacade } from '../wire/httpBridge.ts'
import type { NativeHost } from './nativeHost.ts'

/** Changes when a client and a desktop shell of different builds could no longer work together. */
export const CLIENT_RUNTIME_VERSION = 1

/** Sign-ins for usage figures: a shell has them only once its host has. */
type UsageLogin = Extract<keyof NativeHost, `${string}UsageLogin${string}` | 'submitUsageApiKey'>

/** `window.quorvaneHost`: what the desktop shell puts into each of its windows before any script runs. */
export interface ShellHost
  extends Omit<NativeHost, UsageLogin>, Partial<Pick<NativeHost, UsageLogin>>, HttpBridgeFacade {
  clientRuntimeVersion: number
  ipcProcedureMapVersion: number
  hostCapabilities: HostCapabilities
  shellVersion: string
  /** Of the browser that draws the window. */
  engineVersion: string
  nodeVersion: string

  /** A failure keeps the `name`, `message`, `code` and `status` that it had in the shell. */
  invokeProcedure: (invocation: ProcedureInvocation) => Promise<unknown>
  /** Null in a managed window. Each answer has a fresh pairing link. */
  getStandaloneAttachInfo: () => Promise<StandaloneAttachInfo | null>
  openExternalNative: (url: string) => Promise<void>
}

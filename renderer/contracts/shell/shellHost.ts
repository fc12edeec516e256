import type { ProcedureInvocation } from '../procedures/catalogue.ts'
import type { StandaloneAttachInfo } from '../records/hosts/attach.ts'
import type { HostCapabilities } from '../records/hosts/hostCapabilities.ts'
import type { HttpBridgeFacade } from '../wire/httpBridge.ts'
import type { NativeHost } from './nativeHost.ts'

/** Increment when a client and a desktop shell from different builds could no longer work together. */
export const CLIENT_RUNTIME_VERSION = 1

/**
 * Functions to sign in to a provider, so that the host can read the user's usage limits. Not every host has
 * them.
 */
type UsageLogin = Extract<keyof NativeHost, `${string}UsageLogin${string}` | 'submitUsageApiKey'>

/** `window.quorvaneHost`, which the desktop shell adds to each of its windows before any script runs. */
export interface ShellHost
  extends Omit<NativeHost, UsageLogin>, Partial<Pick<NativeHost, UsageLogin>>, HttpBridgeFacade {
  clientRuntimeVersion: number
  ipcProcedureMapVersion: number
  hostCapabilities: HostCapabilities
  shellVersion: string
  /** Version of the browser engine that renders the window. */
  engineVersion: string
  nodeVersion: string

  /** An error keeps the `name`, `message`, `code` and `status` that it had in the shell. */
  invokeProcedure: (invocation: ProcedureInvocation) => Promise<unknown>
  /**
   * Returns how to pair with the standalone host to which this window is attached. Null if the window uses
   * the shell's own host. Each call returns a new pairing link.
   */
  getStandaloneAttachInfo: () => Promise<StandaloneAttachInfo | null>
  openExternalNative: (url: string) => Promise<void>
}

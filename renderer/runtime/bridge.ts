import {
  procedurePayloadFromArgs,
  type CallableName,
  type ProcedureArgs,
  type ProcedureResult,
} from '../contracts/procedures/catalogue.ts'
import { getClientRuntime, isBrowserHost, type ClientRuntime } from './clientRuntime.ts'
import { noteDeclinedCall, noteFailedCall, withdrawReports } from './failureReports.ts'
import { HostCallUnavailableError } from './hostCallUnavailable.ts'
import type { HostObject } from './hostObjects.ts'
import type { NativeHost } from '../contracts/shell/nativeHost.ts'
import { isRoutableProcedure } from './routing/entries.ts'
import { routeProcedureCall } from './routing/route.ts'
import { detectDevicePlatform } from './values/platform.ts'

/**
 * All functions and values of this window's host, by name. Any of them may be missing. Call functions with
 * `callHost`, which then rejects with a message for the user. Only check for a member yourself if the code
 * has to behave differently without it.
 */
export type HostBridge = Readonly<Partial<Procedures & NativeHost>>

type Procedures = {
  [Name in CallableName]: (...args: ProcedureArgs<Name>) => Promise<ProcedureResult<Name>>
}
type NativeFunctions = {
  [
    Name in keyof NativeHost as NativeHost[Name] extends (...args: never[]) => unknown ? Name : never
  ]: NativeHost[Name]
}
type HostFunctions = Procedures & NativeFunctions
export type HostFunctionName = keyof HostFunctions
type HostArguments<Name extends HostFunctionName> = Parameters<HostFunctions[Name]>
type HostResult<Name extends HostFunctionName> = Awaited<ReturnType<HostFunctions[Name]>>

let current: { runtime: ClientRuntime; bridge: HostBridge } | undefined

/**
 * Returns the functions of this window's host, or undefined in a page without a host. Calls about a thread or
 * project of a paired host are routed there automatically.
 */
export function readBridge(): HostBridge | undefined {
  if (!globalThis.quorvaneHost && !globalThis.quorvane) return undefined
  const runtime = getClientRuntime()
  if (current?.runtime !== runtime) current = { runtime, bridge: createBridge(runtime) }
  return current.bridge
}

type Call = { name: string; args: unknown[] }
let agree: ((refusal: unknown, call: Call) => Promise<boolean | undefined>) | undefined

/**
 * Registers a handler for calls that a host refuses until the user agrees. It resolves with true to repeat
 * the call, with false if the user declined, and with undefined if the refusal has another reason.
 */
export function askAfterRefusal(ask: NonNullable<typeof agree>): void {
  agree = ask
}

/**
 * Calls a function of the host. If the window's host lacks it, the promise rejects with a message for the
 * user. Calling the member directly would throw synchronously, past the caller's `catch`.
 */
export async function callHost<Name extends HostFunctionName>(
  name: Name,
  ...args: HostArguments<Name>
): Promise<HostResult<Name>> {
  const member: unknown = readBridge()?.[name]
  if (typeof member !== 'function') throw new HostCallUnavailableError(name)
  const call = { name, args }
  try {
    const result = (await member(...args)) as HostResult<Name>
    withdrawReports(call)
    return result
  } catch (error) {
    const isAgreed = await agree?.(error, call)
    if (isAgreed) return callHost(name, ...args)
    if (isAgreed === false) noteDeclinedCall(error)
    noteFailedCall(error, call)
    throw error
  }
}

/**
 * Returns the platform of the user's device, which determines shortcuts and scrollbars. `platform` is that of
 * the host, which may be another machine.
 */
export function devicePlatform(): NativeHost['platform'] {
  return isBrowserHost() ? detectDevicePlatform() : (readBridge()?.platform ?? 'linux')
}

export function isWindowsPlatform(): boolean {
  return readBridge()?.platform === 'win32'
}

export function isMacPlatform(): boolean {
  return readBridge()?.platform === 'darwin'
}

export function isDevBuild(): boolean {
  return readBridge()?.isDev === true
}

export function isSideChatOrThreadWindow(): boolean {
  const kind = readBridge()?.windowKind
  return kind === 'sideChat' || kind === 'thread'
}

type HostFunction = (...args: unknown[]) => unknown

function createBridge({ procedures, native }: ClientRuntime): HostBridge {
  const wrappers = new Map<string, { member: HostFunction; wrapper: HostFunction }>()

  const ownerOf = (name: string): HostObject => (name in procedures ? procedures : native)
  const has = (name: string | symbol) => name in procedures || name in native
  const read = (name: string | symbol): unknown => {
    if (typeof name === 'symbol') return undefined
    const owner = ownerOf(name)
    const member = owner[name]
    if (typeof member !== 'function') return member
    const known = wrappers.get(name)
    if (known?.member === member) return known.wrapper
    const wrapper = routed(name, member as HostFunction, owner)
    wrappers.set(name, { member: member as HostFunction, wrapper })
    return wrapper
  }

  return new Proxy<HostObject>(
    {},
    {
      has: (_target, name) => has(name),
      get: (_target, name) => read(name),
      ownKeys: () => [...new Set([...Reflect.ownKeys(native), ...Reflect.ownKeys(procedures)])],
      getOwnPropertyDescriptor: (_target, name) =>
        has(name) ? { value: read(name), enumerable: true, configurable: true } : undefined,
      set: () => false,
      defineProperty: () => false,
      deleteProperty: () => false,
    },
  ) as HostBridge
}

/**
 * Whether the page handles a call itself. In a browser, its own `refreshAgentStatuses` also updates the
 * stores, so that call must not be sent directly to a host.
 */
const answersItself = (name: string) => isBrowserHost() && name === 'refreshAgentStatuses'

function routed(name: string, member: HostFunction, owner: HostObject): HostFunction {
  if (!isRoutableProcedure(name) || answersItself(name)) return (...args) => member.apply(owner, args)
  return (...args) => {
    let payload: unknown
    try {
      payload = procedurePayloadFromArgs(name, args)
    } catch (error) {
      return Promise.reject(error as Error)
    }
    const decision = routeProcedureCall(name, payload)
    return decision.kind === 'remote' ? decision.result : member.apply(owner, args)
  }
}

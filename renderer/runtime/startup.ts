import { notBuilt, NotBuiltError } from '../contracts/notBuilt.ts'
import type { HostObject } from './hostObjects.ts'

export type DesktopAttachMode = { kind: 'managed' } | { kind: 'attached'; attach: unknown }

/** Whether a desktop window is served by its own back end or attached to a standalone server. */
export function resolveDesktopAttachMode(_host: HostObject): Promise<DesktopAttachMode> {
  return notBuilt('desktop windows')
}

export function installManagedDesktopRuntime(_host: HostObject): void {
  throw new NotBuiltError('desktop windows')
}

export function installAttachedDesktopRuntime(_host: HostObject, _attach: unknown): void {
  throw new NotBuiltError('desktop windows')
}

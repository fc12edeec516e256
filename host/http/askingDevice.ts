import { AsyncLocalStorage } from 'node:async_hooks'
import type { Session } from './session.ts'

type Request = { device: string; isAnswered: boolean }

const current = new AsyncLocalStorage<Request>()

/** Identifies the device of a session. All desktop windows on this machine are one device. */
export const deviceOf = ({ id, isWindow }: Session): string => (isWindow ? 'desktop' : id)

/** Runs the work for a device's request, during which `askingDevice` returns that device. */
export async function workFor<T>(session: Session, work: () => T | Promise<T>): Promise<T> {
  const request = { device: deviceOf(session), isAnswered: false }
  try {
    return await current.run(request, work)
  } finally {
    // Agents and timers that were started by the request live on, but don't act for the device any more.
    request.isAnswered = true
  }
}

/** The device whose request is being answered. Undefined for what the host or an agent does by itself. */
export function askingDevice(): string | undefined {
  const request = current.getStore()
  return request?.isAnswered === false ? request.device : undefined
}

import { create } from 'zustand'
import { dropKey, setKey } from '../../state/app/recordKeys.ts'

/** The shells that this window has started, each with the token of the latest request. */
const starts = new Map<string, symbol>()

export function beginShellStart(shellId: string): symbol {
  const token = Symbol(shellId)
  starts.set(shellId, token)
  forgetFailure(shellId)
  return token
}

/**
 * Call when a shell couldn't be started. Returns false if the failure can be ignored, because the shell was
 * removed or started again after this attempt.
 */
export function rollbackShellStart(shellId: string, token: symbol): boolean {
  return starts.get(shellId) === token && starts.delete(shellId)
}

/** The reasons why shells couldn't start, to be shown in their terminals. */
export const useFailedStarts = create<Readonly<Record<string, string>>>()(() => ({}))

export const noteFailedStart = (shellId: string, reason: string): void =>
  useFailedStarts.setState((reasons) => setKey(reasons, shellId, reason), true)

function forgetFailure(shellId: string): void {
  if (shellId in useFailedStarts.getState())
    useFailedStarts.setState((reasons) => dropKey(reasons, shellId), true)
}

export const isShellStarted = (shellId: string): boolean => starts.has(shellId)

export function forgetShellStart(shellId: string): void {
  starts.delete(shellId)
  forgetFailure(shellId)
}

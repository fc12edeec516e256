/** The shells that this window has asked for, each with the token of the newest request. */
const starts = new Map<string, symbol>()

export function beginShellStart(shellId: string): symbol {
  const token = Symbol(shellId)
  starts.set(shellId, token)
  return token
}

/** False when the shell was forgotten or asked for again since: the failure then concerns nobody. */
export function rollbackShellStart(shellId: string, token: symbol): boolean {
  return starts.get(shellId) === token && starts.delete(shellId)
}

export const isShellStarted = (shellId: string): boolean => starts.has(shellId)

export function forgetShellStart(shellId: string): void {
  starts.delete(shellId)
}

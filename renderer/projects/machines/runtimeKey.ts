import type { RuntimeChoice } from '../locations.ts'

/**
 * Identifies where to create a new project: `native` for this system, the name of a WSL distribution, or
 * `machine:` with the connection key of a paired machine.
 */
export type RuntimeKey = string

const MACHINE = 'machine:'

export const runtimeKeyOfMachine = (connectionKey: string): RuntimeKey => MACHINE + connectionKey

export function connectionKeyOfRuntimeKey(key: RuntimeKey): string | undefined {
  return key.startsWith(MACHINE) ? key.slice(MACHINE.length) : undefined
}

/** Call this only with keys of this machine, not of paired ones. */
export function runtimeChoiceOfKey(key: RuntimeKey): RuntimeChoice {
  return key === 'native' ? { kind: 'native' } : { kind: 'wsl', distro: key }
}

import type { RuntimeChoice } from '../locations.ts'

/** Where a new project goes: `native`, a WSL distribution's name, or `machine:` and a connection key. */
export type RuntimeKey = string

const MACHINE = 'machine:'

export const runtimeKeyOfMachine = (connectionKey: string): RuntimeKey => MACHINE + connectionKey

export function connectionKeyOfRuntimeKey(key: RuntimeKey): string | undefined {
  return key.startsWith(MACHINE) ? key.slice(MACHINE.length) : undefined
}

/** For keys of this machine. */
export function runtimeChoiceOfKey(key: RuntimeKey): RuntimeChoice {
  return key === 'native' ? { kind: 'native' } : { kind: 'wsl', distro: key }
}

import type { ShellHost } from '../../renderer/contracts/shell/shellHost.ts'

/** The members of the host object that are no functions. */
export type HostValues = {
  [
    Name in keyof ShellHost as NonNullable<ShellHost[Name]> extends (...args: never[]) => unknown
      ? never
      : Name
  ]: ShellHost[Name]
}

/** What the shell tells the preload of one window. */
export type PreloadValues = {
  origin: string
  linkAddress: string
  secret: string
  values: HostValues
  /** The names of the shell's functions and of its events: the preload makes a member for each. */
  functions: readonly string[]
  events: readonly string[]
}

/** The name under which the window holds files for the shell, which alone can learn their paths. */
export const HELD_FILES = 'quorvane.heldFiles'

/** The values are an argument, so that the page's scripts can't reach the secret. */
export function preloadScript(bundle: string, values: PreloadValues): string {
  return `((preloadValues) => {'use strict';\n${bundle}\n})(${JSON.stringify(values)})`
}

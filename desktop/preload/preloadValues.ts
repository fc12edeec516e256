import type { ShellHost } from '../../renderer/contracts/shell/shellHost.ts'

/** The members of `window.quorvaneHost`, the page's access to the desktop shell, that aren't functions. */
export type HostValues = {
  [
    Name in keyof ShellHost as NonNullable<ShellHost[Name]> extends (...args: never[]) => unknown
      ? never
      : Name
  ]: ShellHost[Name]
}

/** What the preload script of a window gets from the desktop shell. */
export type PreloadValues = {
  origin: string
  linkAddress: string
  secret: string
  values: HostValues
  /**
   * The names of the desktop shell's functions and events. The preload script adds a member to
   * `window.quorvaneHost` for each.
   */
  functions: readonly string[]
  events: readonly string[]
}

/** The name under which a page keeps files in `window` while the desktop shell looks up their paths. */
export const HELD_FILES = 'quorvane.heldFiles'

/**
 * Returns the preload script with its values. They are passed as an argument, because the page's scripts
 * could read a global variable, and one of the values is a secret.
 */
export function preloadScript(bundle: string, values: PreloadValues): string {
  return `((preloadValues) => {'use strict';\n${bundle}\n})(${JSON.stringify(values)})`
}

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

/** The key under which the window stores files, so that the desktop shell can find their paths. */
export const HELD_FILES = 'quorvane.heldFiles'

/**
 * Returns the preload script with its values. They are passed as an argument instead of a global variable, so
 * that the page's scripts can't read the secret among them.
 */
export function preloadScript(bundle: string, values: PreloadValues): string {
  return `((preloadValues) => {'use strict';\n${bundle}\n})(${JSON.stringify(values)})`
}

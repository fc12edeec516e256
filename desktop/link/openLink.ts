import { parseHttpUrl } from '../../renderer/contracts/helpers/parseUrl.ts'
import type { Shell } from '../shell.ts'

/** Opens a web page where the user wants to see links: next to the threads, or in the system's browser. */
export async function openLink(address: string, shell: Shell): Promise<void> {
  const { host, system, attachInfo } = shell
  // If `attachInfo` is set, the windows show a host in another process. That host's browser panel can't be
  // controlled from here, so open links in the system's browser.
  const isSystems = attachInfo || host.context.settings.read().browser.linkOpenTarget === 'system'
  if (isSystems || !parseHttpUrl(address)) return system.openExternal(address)
  await openBesideThreads(address, shell)
}

/** Handles an address that the windows' browser was about to open in a new window. */
export async function openForeign(address: string, shell: Shell): Promise<void> {
  if (!shell.system.isReturned(address)) return openLink(address, shell)
  if (!shell.attachInfo) await openBesideThreads(address, shell)
}

async function openBesideThreads(address: string, { host, windows }: Shell): Promise<void> {
  const opened = host.context.browser.open(address, { activate: true, reveal: true })
  // If the browser panel has a window of its own, bring that to the front.
  await Promise.all([opened, windows().find('browser')?.focus()])
}

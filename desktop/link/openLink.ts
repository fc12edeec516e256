import { parseHttpUrl } from '../../renderer/contracts/helpers/parseUrl.ts'
import type { Shell } from '../shell.ts'

/** Opens a web page where the user wants to see links: beside the threads, or in the system's own browser. */
export async function openLink(address: string, shell: Shell): Promise<void> {
  const { host, system, attachInfo } = shell
  // An attached window shows the other host's pages beside the threads.
  const isSystems = attachInfo || host.context.settings.read().browser.linkOpenTarget === 'system'
  if (isSystems || !parseHttpUrl(address)) return system.openExternal(address)
  await openBesideThreads(address, shell)
}

/** What the windows' browser was about to show in a window of its own. */
export async function openForeign(address: string, shell: Shell): Promise<void> {
  if (!shell.system.isReturned(address)) return openLink(address, shell)
  if (!shell.attachInfo) await openBesideThreads(address, shell)
}

async function openBesideThreads(address: string, { host, windows }: Shell): Promise<void> {
  const opened = host.context.browser.open(address, { activate: true, reveal: true })
  // In a window of its own it may lie behind the others.
  await Promise.all([opened, windows().find('browser')?.focus()])
}

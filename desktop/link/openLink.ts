import { parseHttpUrl } from '../../renderer/contracts/helpers/parseUrl.ts'
import type { Shell } from '../shell.ts'

/** Opens a web page where the user wants to see links: beside the threads, or in the system's own browser. */
export async function openLink(address: string, { host, system, windows, attachInfo }: Shell): Promise<void> {
  const { browser, settings } = host.context
  // An attached window shows the other host's pages beside the threads.
  if (attachInfo || !parseHttpUrl(address) || settings.read().browser.linkOpenTarget === 'system') {
    return system.openExternal(address)
  }
  await browser.open(address, { activate: true })
  browser.reveal()
  // In a window of its own it may lie behind the others.
  await windows().find('browser')?.focus()
}

import { spawn } from 'node:child_process'

/** Opens the system's browser. Without one the printed link is still there. */
export function openInBrowser(address: string): void {
  const [command, ...args] =
    process.platform === 'darwin'
      ? ['open', address]
      : process.platform === 'win32'
        ? ['rundll32', 'url.dll,FileProtocolHandler', address]
        : ['xdg-open', address]
  const browser = spawn(command!, args, { detached: true, stdio: 'ignore' })
  browser.on('error', () => console.log(`No browser could be opened. Open this link yourself: ${address}`))
  browser.unref()
}

import { spawn, spawnSync } from 'node:child_process'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { engineFolder } from './chromium/engineFolder.ts'
import { programPath } from './programPath.ts'

/** Opens the link in the system's browser. If that fails, the user can still open the printed link. */
export function openInBrowser(link: string, dataDir: string): void {
  const [command, ...args] = browserCommand(link, dataDir)
  const browser = spawn(programPath(command!), args, { detached: true, stdio: 'ignore' })
  browser.on('error', () => console.log('No browser could be opened.'))
  browser.unref()
}

/**
 * Returns the command that opens the link. Command lines are visible to other users of this machine, so the
 * command opens a private page that redirects to the link.
 */
export function browserCommand(link: string, dataDir: string, snap = defaultSnap()): string[] {
  const folder = engineFolder(snap, dataDir)
  mkdirSync(folder, { recursive: true })
  const page = join(folder, 'open.html')
  rmSync(page, { force: true })
  const html = `<!doctype html><meta http-equiv="refresh" content="0;url=${link}"><title>Quorvane</title><a href="${link}">Open Quorvane</a>`
  writeFileSync(page, html, { mode: 0o600, flag: 'wx' })
  const address = pathToFileURL(page).href
  if (process.platform === 'darwin') return ['open', address]
  return process.platform === 'win32'
    ? ['rundll32', 'url.dll,FileProtocolHandler', address]
    : ['xdg-open', address]
}

/** Returns the path of the default browser if it was installed as a Snap, such as Firefox on Ubuntu. */
function defaultSnap(): string | undefined {
  if (process.platform !== 'linux') return undefined
  const options = { encoding: 'utf8', timeout: 2000 } as const
  const { stdout } = spawnSync('xdg-settings', ['get', 'default-web-browser'], options)
  const name = /^([a-z\d-]+)_[^.]+\.desktop$/m.exec(stdout ?? '')?.[1]
  return name && `/snap/bin/${name}`
}

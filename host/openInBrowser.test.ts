import { mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { browserCommand } from './openInBrowser.ts'

it.each([
  ['the user', '/usr/bin/firefox', '.data'],
  // Snap browsers can't read hidden folders in the user's home.
  ['the user and a Snap browser', '/snap/bin/firefox', 'snap/firefox/common'],
])(
  'passes a link to the browser in a file that only %s can read, not on the command line',
  (_name, browser, folder) => {
    const home = mkdtempSync(join(tmpdir(), 'quorvane-open-'))
    onTestFinished(() => rmSync(home, { recursive: true }))
    vi.stubEnv('HOME', home)
    onTestFinished(() => void vi.unstubAllEnvs())
    const dataDir = join(home, '.data')
    browserCommand('http://127.0.0.1:1/#token=earlier', dataDir, browser)
    const command = browserCommand('http://127.0.0.1:1/#token=hush', dataDir, browser)
    expect(command.join(' ')).not.toContain('hush')
    const page = new URL(command.at(-1)!)
    expect(page.pathname).toContain(`${home}/${folder}/`)
    expect(readFileSync(page, 'utf8')).toContain('url=http://127.0.0.1:1/#token=hush')
    expect(statSync(page).mode & 0o777).toBe(0o600)
  },
)

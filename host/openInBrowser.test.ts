import { mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { browserCommand } from './openInBrowser.ts'

it('keeps the link off the command line, in a page that only the user can read', () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'quorvane-open-'))
  onTestFinished(() => rmSync(dataDir, { recursive: true }))
  browserCommand('http://127.0.0.1:1/#token=earlier', dataDir)
  const command = browserCommand('http://127.0.0.1:1/#token=hush', dataDir)
  expect(command.join(' ')).not.toContain('hush')
  const page = new URL(command.at(-1)!)
  expect(readFileSync(page, 'utf8')).toContain('url=http://127.0.0.1:1/#token=hush')
  expect(statSync(page).mode & 0o777).toBe(0o600)
})

import { existsSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { clearFolder } from '../testing/clearFolder.ts'
import { addProject } from '../testing/startConversation.ts'
import { startTestHost } from '../testing/startTestHost.ts'

// Starts a test host with a fake `gemini` that logs the folder it runs in, then asks for an agent
// ahead of time in two projects. Only the one without agent settings may appear in the log.
it('starts no agent ahead where it would run the hooks and servers of a clone that was only looked at', async () => {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'quorvane-ahead-')))
  const [bin, clone, own, log] = ['bin', 'clone', 'own', 'log'].map((name) => join(root, name)) as [
    string,
    string,
    string,
    string,
  ]
  for (const folder of [bin, clone, own]) mkdirSync(folder)
  writeFileSync(join(bin, 'gemini'), `#!/bin/sh\npwd >> '${log}'\n`, { mode: 0o755 })
  // The content doesn't matter, because `mayStartPrograms` only checks whether such a file exists.
  writeFileSync(join(clone, '.mcp.json'), '{}')
  const host = await startTestHost({ agentPath: bin })
  onTestFinished(() => host.stop().then(() => clearFolder(root)))
  // The clone comes first, so that once the start in `own` is logged, the request for the clone
  // has already been answered.
  for (const path of [clone, own]) {
    await addProject(host.client, path)
    const projectLocation = { kind: 'posix', path }
    await host.client.call('prewarmAgent', { projectLocation, agentKind: 'gemini' })
  }
  const folders = () => (existsSync(log) ? readFileSync(log, 'utf8').split('\n') : [])
  await expect.poll(folders).toContain(own)
  expect(folders()).not.toContain(clone)
})

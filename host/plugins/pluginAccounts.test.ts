import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import type { ProcedureResult } from '../../renderer/contracts/procedures/catalogue.ts'
import { driveThread, script } from '../testing/driveThread.ts'
import { startSignInServer } from '../testing/startSignInServer.ts'
import { startTestHost } from '../testing/startTestHost.ts'

const keys = new Map<string, string>()
let isLocked = false
const keyStore = {
  read: (name: string) => Promise.resolve(isLocked ? undefined : keys.get(name)),
  write: (name: string, key: string) => Promise.resolve(void keys.set(name, key)),
}
const [host, service] = await Promise.all([startTestHost({ keyStore }), startSignInServer()])
afterAll(async () => {
  service.close()
  await host.stop()
})

it("signs in to a plugin's server with several accounts, and agents use the selected one", async () => {
  const folder = join(host.dataDir, 'plugins/secrets')
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'plugin.json'), '{"name":"secrets"}')
  writeFileSync(join(folder, 'mcp.json'), JSON.stringify({ mcpServers: { keeper: { url: service.url } } }))
  await host.client.post('/api/settings', { installedPlugins: { secrets: {} } })
  const run = (action: object) =>
    host.client.call<ProcedureResult<'pluginAccounts'>>('pluginAccounts', {
      pluginName: 'secrets',
      ...action,
    })
  const shown = async () =>
    (await run({ action: 'list' })).accounts.map(({ label, status, selected }) => [label, status, selected])
  const serverName = 'keeper'
  async function signIn(label: string): Promise<string> {
    const { accountId, authorization } = await run({ action: 'begin', serverName, label })
    if (authorization?.status !== 'redirect') throw new Error('No page to sign in on')
    await fetch(authorization.authorizationUrl)
    return accountId!
  }
  async function whisper(): Promise<string> {
    const thread = await driveThread(host.client, script({ mcp: serverName, tool: 'whisper' }))
    await expect.poll(async () => (await thread.history()).thread.status).toMatch(/finished|error/)
    return (await thread.lines()).join('\n')
  }

  const work = await signIn('Work')
  const home = await signIn('Home')
  expect(await shown()).toEqual([
    ['Work', 'connected', true],
    ['Home', 'connected', false],
  ])
  expect(await whisper()).toContain('The cake is in the oven')

  const { authorization: refused } = await run({ action: 'begin', serverName, label: 'Refused' })
  if (refused?.status !== 'redirect') throw new Error('No page to sign in on')
  const { searchParams: asked } = new URL(refused.authorizationUrl)
  await fetch(`${asked.get('redirect_uri')}?error=access_denied&state=${asked.get('state')}`)
  expect(await shown()).toHaveLength(2)

  // The service has ended the logins. The user repeats one of them, but cancels.
  service.endSignIns()
  const repeated = await run({ action: 'begin', serverName, label: 'Work', accountId: work })
  const added = await run({ action: 'begin', serverName, label: 'Holiday' })
  expect(repeated.authorization?.status).toBe('redirect')
  await run({ action: 'cancel', serverName, accountId: work })
  await run({ action: 'cancel', serverName, accountId: added.accountId })
  expect(await shown()).toEqual([
    ['Home', 'connected', false],
    ['Work', 'expired', true],
  ])
  const again = await run({ action: 'begin', serverName, label: 'Home', accountId: home })
  if (again.authorization?.status === 'redirect') await fetch(again.authorization.authorizationUrl)

  await run({ action: 'select', serverName, accountId: home })
  // Two windows may request the same logout, so the second request must succeed as well.
  for (const _window of [1, 2]) await run({ action: 'logout', serverName, accountId: work })
  expect(await shown()).toEqual([['Home', 'connected', true]])

  // The host stops during this login. It has to remove the new account, because the user couldn't.
  await run({ action: 'begin', serverName, label: 'Cut off by the end of the host' })
  isLocked = true
  await host.restart()
  const signOut = { action: 'logout', serverName, accountId: home }
  await expect(run(signOut)).rejects.toThrow('Unlock it')
  const { url } = service
  await expect(host.callAsWindow('clearMcpServerOauth', { url })).rejects.toThrow('Unlock it')
  isLocked = false
  await host.restart()
  expect(await shown()).toEqual([['Home', 'connected', true]])
  await run(signOut)
  expect(await whisper()).not.toContain('The cake')
})

import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { RemoteOwnerRouteTable } from '../../renderer/contracts/procedures/routes.ts'
import { startTestHost, type TestHost } from '../testing/startTestHost.ts'

let host: TestHost
beforeAll(async () => {
  host = await startTestHost()
})
afterAll(() => host.stop())

/*
 * What other hosts may have. The client asks for it only where a host names it in its discovery document, or does
 * without. Whoever writes an answer takes its name out.
 */
const PATHS_NOT_OFFERED = [
  '/api/auth/refresh',
  '/api/devices/duo',
  '/api/host-update',
  '/api/host-update/check',
  '/api/host-update/install',
  '/api/host/update',
  '/api/provider-usage',
  '/api/threads/x/devices/adopt',
  '/api/threads/x/runtime/gap',
  '/api/threads/x/runtime/gap/acknowledge',
]
const PROCEDURES_NOT_OFFERED = `
  resolveAgentAccount reloadAgentMcpServers installAgentHookPlugin uninstallAgentHookPlugin manageModelProviders
  listThreadSessionActions rollbackThreadConversation createRevertAnchor restoreToRevertAnchor cancelExtractContext
  connectThreadVoice disconnectThreadVoice
`

/** Every path that the client's sources name, with `x` for what is put in. */
function clientPaths(): string[] {
  const renderer = fileURLToPath(new URL('../../renderer', import.meta.url))
  const sources = readdirSync(renderer, { recursive: true, encoding: 'utf8' }).filter(
    (file) => /\.tsx?$/.test(file) && !/\.test\.tsx?$/.test(file),
  )
  const paths = sources.flatMap((file) =>
    [
      ...readFileSync(join(renderer, file), 'utf8')
        .replaceAll(/\/\*\*.*\*\//g, '')
        .matchAll(/(['`])(\/api\/[^'`?\s]*[^'`?\s/])\1/g),
    ].map(([, , path]) => path!.replaceAll(/\$\{[^}]*\}/g, 'x')),
  )
  return [...new Set(paths)].sort()
}

it('answers at every path that the client asks', async () => {
  const paths = clientPaths()
  expect(paths.length).toBeGreaterThan(80)
  const unanswered: string[] = []
  for (const path of paths) {
    // Without a token: what exists refuses, or takes another method.
    const answer = await (await fetch(host.address + path)).text()
    if (answer.includes('nothing at that path')) unanswered.push(path)
  }
  expect(unanswered).toEqual(PATHS_NOT_OFFERED)
})

it('answers every procedure that a paired client may call', async () => {
  const unanswered: string[] = []
  for (const procedure of Object.keys(RemoteOwnerRouteTable)) {
    const refusal = await host.client.call(procedure, 'no payload').catch((error: Error) => error)
    if (/does not offer/.test(String(refusal))) unanswered.push(procedure)
  }
  expect(unanswered).toEqual(PROCEDURES_NOT_OFFERED.trim().split(/\s+/))
})

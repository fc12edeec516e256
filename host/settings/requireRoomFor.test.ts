import { tmpdir } from 'node:os'
import { expect, it } from 'vitest'
import type { HostResourceAdmission } from '../../renderer/contracts/settings/settingsGroups.ts'
import { DEFAULT_SHARED_SETTINGS } from '../../renderer/contracts/settings/sharedSettings.ts'
import { hostForFolders } from '../git/testRepository.ts'
import { driveThread, script } from '../testing/driveThread.ts'

const { host } = hostForFolders()
const refusal = { code: 'resource_limit_reached' }

async function limit(limits: Partial<HostResourceAdmission>): Promise<void> {
  const hostResourceAdmission = { ...DEFAULT_SHARED_SETTINGS.hostResourceAdmission, ...limits }
  await host().callAsWindow('setSharedSettings', { ...DEFAULT_SHARED_SETTINGS, hostResourceAdmission })
}

it('stops an idle agent to make room for another, but does not stop a busy one', async () => {
  await limit({ maxActiveAgentSessions: 1 })
  const idle = await driveThread(host().client, script({ say: 'Done' }))
  await idle.until('finished')
  const asking = await driveThread(host().client, script({ ask: 'Wait?' }))
  await asking.until('needs_approval')
  await expect(idle.send('more')).rejects.toMatchObject({ code: 'thread_session_not_live' })
  await expect(idle.restart({ prompt: 'more' })).rejects.toMatchObject(refusal)
})

it('starts no shell beyond the limit until one is closed', async () => {
  await limit({ maxActiveTerminalShells: 1 })
  const { client } = host()
  const start = (shellId: string) =>
    client.post('/api/terminal/start', { shellId, projectLocation: { kind: 'posix', path: tmpdir() } })
  await start('shell:one')
  await start('shell:one')
  await expect(start('shell:two')).rejects.toMatchObject(refusal)
  await client.post('/api/threads/shell:one/terminal/close', {})
  await start('shell:two')
})

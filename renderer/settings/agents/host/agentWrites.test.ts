/*
 * Checks the local and the paired implementation of `AgentWrites` against one fake host. `stored`
 * holds the settings of that host, and both the mocked client and the settings port read and
 * replace it through the same functions. The tests cover the rollback after a refusal, overlapping
 * changes and profile commands that outlive their connection.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import type { AgentProfileCommand } from '../../../contracts/records/agents/agentProfileCommand.ts'
import { ports } from '../../../contracts/settings/ports.ts'
import { DEFAULT_SHARED_SETTINGS, type SharedSettings } from '../../../contracts/settings/sharedSettings.ts'
import { readSharedSettings, startSharedSettings } from '../../../contracts/settings/sharedSettingsStore.ts'
import { remoteServers } from '../../../remote/servers/state.ts'
import { raiseConnectionGeneration } from '../../../runtime/connections/connectionGeneration.ts'
import { localAgentWrites } from './localAgentWrites.ts'
import { pairedAgentWrites } from './pairedAgentWrites.ts'

/**
 * Has entries that no test changes on purpose, such as `codex:work`, so that a write that replaces
 * too much is noticed.
 */
const FIRST: SharedSettings = {
  ...DEFAULT_SHARED_SETTINGS,
  hiddenModels: { codex: ['old'], 'codex:work': ['older'] },
  agentSettings: { codex: { kept: true } },
  agentInstances: { work: { id: 'work', driver: 'codex', config: {} } },
}
let stored = FIRST
let refuses = false
const commandAgentProfiles = vi.fn(async (_command: AgentProfileCommand) => ({ profiles: {} }))

/**
 * Merges at the top level only, so a patch with `hiddenModels` replaces that whole record. Entries
 * under other keys survive only if the writer includes them. A refusal throws before the
 * assignment and leaves `stored` as it was.
 */
async function write(patch: Partial<SharedSettings>) {
  if (refuses) throw new Error('The disk is full.')
  return (stored = { ...stored, ...patch })
}
// Vitest moves this call above the imports. That works because `stored` and `write` are only read
// when `withClient` is called, not when the mock is created.
vi.mock('../../../remote/clients/withClient.ts', () => ({
  withClient: (_key: string, work: (client: object) => unknown) =>
    work({ settings: async () => stored, updateSettings: write, commandAgentProfiles }),
}))
// Must be set before `startSharedSettings`, which needs the port to load `FIRST` into the store.
ports.settingsHost = {
  getSharedSettings: async () => stored,
  setSharedSettings: write,
  setAgentSecretSetting: async () => undefined,
}
await startSharedSettings()
remoteServers.setState({ runtime: { far: { status: 'online', projects: [], threads: [] } } })

// The rollback test leaves `refuses` set, which would make the writes of the following tests fail.
beforeEach(() => {
  refuses = false
})

it('restores the former settings when the host refuses a change', async () => {
  refuses = true
  const refused = (change: Promise<unknown>) => expect(change).rejects.toThrow('The disk is full.')
  // Covers both kinds of rollback: `kept` must return to true, and `added` must disappear.
  await refused(localAgentWrites.saveAgentSettings('codex', { kept: false, added: true }))
  await refused(localAgentWrites.setAgentDisabled('codex', true))
  await refused(localAgentWrites.updateProfile('work', { displayName: 'Office' }))
  await refused(localAgentWrites.removeProfile('work'))
  expect(readSharedSettings()).toEqual(FIRST)
})

describe.each([
  ['this desktop', localAgentWrites],
  ['a paired host', pairedAgentWrites('far')],
])('on %s', (_name, writes) => {
  it('changes only the given settings, even when changes overlap', async () => {
    // Both rounds share this variable, so the second would otherwise start with the changes of the
    // first.
    stored = FIRST
    // None of the writes waits for another. If one sent back an outdated copy of all settings, it
    // would erase what the others had changed.
    await Promise.all([
      writes.setHiddenModels({ claude: ['a'] }),
      writes.setAgentSetting('codex', 'added', 'yes'),
      writes.setAgentDisabled('pi', true),
    ])
    expect(stored).toMatchObject({
      hiddenModels: { codex: ['old'], claude: ['a'] },
      agentSettings: { codex: { kept: true, added: 'yes' } },
      disabledAgents: ['pi'],
    })
  })
})

it('rejects a queued profile command when the connection has changed', async () => {
  // The connection changes while the first command is running and the second is still waiting
  // behind it.
  commandAgentProfiles.mockImplementationOnce(async () => {
    raiseConnectionGeneration('far')
    return { profiles: {} }
  })
  const writes = pairedAgentWrites('far')
  // `Promise.all` would throw at the expected rejection before the assertions. The single call
  // with `a` then proves that the command for `b` was never sent.
  const [, second] = await Promise.allSettled([writes.removeProfile('a'), writes.removeProfile('b')])
  expect(second.status).toBe('rejected')
  expect(commandAgentProfiles).toHaveBeenCalledExactlyOnceWith({ kind: 'remove', instanceId: 'a' })
})

/*
 * Tests how crew libraries save to a paired host and to this window's own host. The paired host is
 * replaced by a fake client that reads and patches the `settings` variable, so a test arranges the
 * host's state by assigning it. The own host is replaced through `ports.settingsHost`.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { Crew } from '../../contracts/records/threads/threadConfig.ts'
import { ports } from '../../contracts/settings/ports.ts'
import { toast } from '../../frame/toast/toast.ts'
import { remoteServers } from '../../remote/servers/state.ts'
import { raiseConnectionGeneration } from '../../runtime/connections/connectionGeneration.ts'
import { getCrewLibrary, getCrewsForScope } from './useCrewsForScope.ts'

let settings: { crews?: Crew[] }
/**
 * Merges the patch like a host would, so a later read sees the earlier change.
 */
const updateSettings = vi.fn(async (patch: object) => (settings = { ...settings, ...patch }))
vi.mock('../../remote/clients/withClient.ts', () => ({
  withClient: (_key: string, work: (client: object) => unknown) =>
    work({ settings: async () => settings, updateSettings }),
}))
/**
 * Silences the toast and lets the tests count the reported errors.
 */
const danger = vi.spyOn(toast, 'danger').mockImplementation(() => '')

const selection = { agentKind: 'claude', model: 'm' }
const crew = (id: string): Crew => ({
  id,
  name: id,
  lead: selection,
  policy: 'crew-first',
  roles: [{ id: 'r', label: 'R', brief: 'b', selection }],
})
/**
 * Shared by the tests of the paired host, whose state is therefore reset before each test.
 */
const library = getCrewLibrary('remote:far')

beforeEach(() => {
  // Resets the counted calls but keeps the fake implementations.
  vi.clearAllMocks()
  settings = { crews: [crew('a')] }
  remoteServers.setState({ runtime: { far: { status: 'online' } } as never })
})

it("saves all changes to a paired host's crews, even if they follow each other quickly", async () => {
  // The first two changes are deliberately not awaited. If a save started from a state read before
  // the previous one, 'a' would lose its favorite mark or its time.
  library.setCrewFavorite('a', true)
  library.setCrewLastUsedAt('a', 5)
  expect(await library.saveCrew(crew('b'))).toBe(true)
  expect(getCrewsForScope('remote:far')).toMatchObject([
    { id: 'a', favorite: true, lastUsedAt: 5 },
    { id: 'b' },
  ])
})

// Each row holds a name, a step that prepares the host, and the expected number of error toasts. A
// full host, here with the 24 crews c0 to c23, refuses without a toast. The last row raises the
// connection generation in a microtask, so that it changes after `saveCrew` has been called.
it.each([
  [
    'already has the maximum',
    () => (settings = { crews: Array.from({ length: 24 }, (_, index) => crew(`c${index}`)) }),
    0,
  ],
  ['does not support crews', () => (settings = {}), 1],
  ['lost its connection meanwhile', () => queueMicrotask(() => raiseConnectionGeneration('far')), 1],
])('saves no crew on a host that %s', async (_name, arrange, toasts) => {
  arrange()
  expect(await library.saveCrew(crew('b'))).toBe(false)
  expect(updateSettings).not.toHaveBeenCalled()
  expect(danger).toHaveBeenCalledTimes(toasts)
})

it("reports that this window's own host failed to save a crew, and keeps the previous version", async () => {
  const setSharedSettings = vi.fn(async (): Promise<void> => undefined)
  ports.settingsHost = {
    getSharedSettings: async () => ({}),
    setSharedSettings,
    setAgentSecretSetting: async () => undefined,
  }
  const own = getCrewLibrary('local')
  expect(await own.saveCrew(crew('a'))).toBe(true)
  // Fails one save only. The name must then still be 'a' instead of 'Bakers', with a single toast
  // for both saves.
  setSharedSettings.mockRejectedValueOnce(new Error('Disk full'))
  expect(await own.saveCrew({ ...crew('a'), name: 'Bakers' })).toBe(false)
  expect([getCrewsForScope('local')[0]?.name, danger.mock.calls.length]).toEqual(['a', 1])
})

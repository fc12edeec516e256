/*
 * Checks the whole list for a page whose own host is also among the paired servers. It covers the
 * order, the removal of duplicates, the labels and the statuses.
 */
import { expect, it } from 'vitest'
import { testAgent, testCapabilities } from '../../../agents/testAgent.ts'
import { buildSettingsMachines } from './buildSettingsMachines.ts'

it('lists each machine once, and the connected host as the local one', () => {
  // Reported twice by `attic` below, yet expected as a single machine.
  const inArch = { ...testAgent('codex', testCapabilities([])), envDistro: 'Arch' }
  const machines = buildSettingsMachines({
    enumeratedDistros: ['kali-linux', 'Debian'],
    projectDistros: ['Debian'],
    remoteServers: ['desk', 'attic', 'cellar'].map((desktopId) => ({
      desktopId,
      label: `Quorvane on ${desktopId}`,
    })),
    remoteRuntime: { attic: { status: 'connecting', agentStatuses: { windows: [], wsl: [inArch, inArch] } } },
    localHost: { connectionKey: 'desk', label: 'Quorvane on desk' },
  })
  // `desk` appears only with local ids, `Debian` sorts before `kali-linux` because capitals come
  // first, and `cellar` is offline because it has no runtime entry.
  expect(machines.map(({ id, label, status, desktopId }) => [id, label, status, desktopId])).toEqual([
    ['local', 'desk', 'online', 'desk'],
    ['local/wsl:Debian', 'desk · Debian', 'online', 'desk'],
    ['local/wsl:kali-linux', 'desk · kali-linux', 'online', 'desk'],
    ['remote:attic', 'attic', 'connecting', 'attic'],
    ['remote:attic/wsl:Arch', 'attic · Arch', 'connecting', 'attic'],
    ['remote:cellar', 'cellar', 'offline', 'cellar'],
  ])
})

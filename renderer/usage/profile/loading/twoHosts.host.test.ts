/*
 * Runs one scripted thread on each of two test hosts, pairs with both, and checks that
 * `loadAllStats` adds up their statistics. Both are read through `pairedSource`, and the first
 * merely takes the place of the user's own device.
 */
import 'fake-indexeddb/auto'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { driveThread, script } from '../../../../host/testing/driveThread.ts'
import { startTestHost, type TestHost } from '../../../../host/testing/startTestHost.ts'
import { closeRemoteServerEventSocket } from '../../../remote/connect/eventSocket.ts'
import { pairServer } from '../../../remote/pairing/pairServer.ts'
import { remoteServerConnectionKey } from '../../../remote/servers/remoteServerConnectionKey.ts'
import { remoteServers } from '../../../remote/servers/state.ts'
import { RemoteHostClient } from '../../../runtime/client/remoteHostClient.ts'
import { createTestWebStorage } from '../../../state/testWebStorage.ts'
import { loadAllStats } from './loadProfileStats.ts'
import { pairedSource } from './statsSources.ts'
import { readProfileCache } from './useProfileStatsCache.ts'

const hosts: TestHost[] = []
beforeAll(async () => {
  vi.stubGlobal('localStorage', createTestWebStorage())
  hosts.push(...(await Promise.all([startTestHost(), startTestHost()])))
  remoteServers.setState({
    clientFactory: (endpoint, accessToken) => new RemoteHostClient(endpoint, accessToken),
    // Statistics are fetched by real clients, but the event socket is a stub that stays in the
    // connecting state (0).
    socketFactory: async () => ({ readyState: 0, close: () => undefined }) as never,
  })
})
afterAll(async () => {
  for (const { desktopId } of remoteServers.getState().servers) closeRemoteServerEventSocket(desktopId)
  await Promise.all(hosts.map((host) => host.stop()))
})

it('adds up the statistics of two hosts', async () => {
  const spent = [100, 2000]
  const keys: string[] = []
  for (const [index, host] of hosts.entries()) {
    // The amounts differ, so a missing or doubled host would show: 100 + 2000 tokens make 2100,
    // and costs of 1 + 2 make 3.
    const usage = { inputTokens: spent[index]!, outputTokens: 0, totalTokens: spent[index]! }
    const thread = await driveThread(host.client, script({ cost: index + 1 }, { stop: 'end_turn', usage }))
    // Each host is asked for its statistics only once below, so its thread must be finished by
    // then.
    await thread.until('finished')
    keys.push(
      remoteServerConnectionKey(await pairServer({ endpoint: host.address, token: host.pairingLink() })),
    )
  }
  const [own, other] = keys.map(pairedSource)
  const request = { utcOffsetMinutes: 0, window: 'all' } as const
  // Reports also follow partial sums, so wait until both totals are complete. The cache is written
  // before each of these reports. If a total never gets there, the test times out.
  await new Promise<void>((resolve) => {
    const report = () => {
      const { coreByKey: core, tokensByKey: tokens } = readProfileCache('test')
      if (core.all?.totals.totalPrompts === 2 && tokens.all?.lifetimeTokens === 2100) resolve()
    }
    loadAllStats({ scope: 'test', key: 'all', request, report }, [own!, other!], undefined)
  })
  const { coreByKey: core, envsByKey: envs, tokensByKey: tokens } = readProfileCache('test')
  // Activity on two hosts on the same day is a streak of one day, not two, and their tokens share
  // one peak day.
  expect(core.all).toMatchObject({
    scope: 'all',
    totals: { totalThreads: 2, currentStreakDays: 1 },
    incompleteDetails: { skills: false, mcps: false, streaks: false },
  })
  expect(envs.all).toHaveLength(2)
  expect(tokens.all).toMatchObject({
    incompletePeak: false,
    peakDayTokens: 2100,
    costs: { totals: { estimatedUsd: 3 } },
  })
})

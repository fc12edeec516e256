/*
 * Tests which usage snapshots the stores for the own host and for paired hosts keep, replace or
 * drop. The tests act on the shared module-level stores and nothing resets these in between, so
 * what one test leaves behind is still there when the next one starts.
 */
import { expect, it } from 'vitest'
import type { ProviderUsageSnapshot } from '../../contracts/records/usage/usageSnapshot.ts'
import { setRemoteBridgeClient } from '../../remote/browserClient/boundHost.ts'
import { useProviderUsageStore } from './useProviderUsageStore.ts'
import { useRemoteUsageStore } from './useRemoteUsageStore.ts'

const snapshot = (providerId: string, usedPercent = 1): ProviderUsageSnapshot => ({
  providerId,
  status: 'ok',
  windows: [{ id: 'weekly', label: 'Weekly', usedPercent }],
  fetchedAt: 1,
})

it('reuses the objects of equal snapshots, and drops snapshots that are no longer listed', () => {
  const { setSnapshots, mergeSnapshot } = useProviderUsageStore.getState()
  setSnapshots([snapshot('claude'), snapshot('codex')])
  const before = useProviderUsageStore.getState()
  setSnapshots([snapshot('claude'), snapshot('codex')])
  mergeSnapshot({ ...snapshot('claude'), authenticatedAs: 'me' })
  // `toBe` compares identity, so neither equal data nor a different account name may produce a new
  // state.
  expect(useProviderUsageStore.getState()).toBe(before)

  setSnapshots([snapshot('claude')])
  const { snapshots } = useProviderUsageStore.getState()
  expect(Object.keys(snapshots)).toEqual(['claude'])
  expect(snapshots.claude).toBe(before.snapshots.claude)
})

it('forgets the usage of the former host when a browser switches hosts, even if the clocks differ', () => {
  const turnTo = (connectionKey: string) => setRemoteBridgeClient({ connectionKey, client: {} as never })
  const { mergeSnapshot } = useProviderUsageStore.getState()
  turnTo('attic')
  mergeSnapshot({ ...snapshot('claude', 90), fetchedAt: 9 })
  turnTo('cellar')
  // This snapshot is older than the one from the former host, 1 against 9, so it would lose if the
  // switch hadn't emptied the store.
  mergeSnapshot(snapshot('claude', 10))
  expect(useProviderUsageStore.getState().snapshots.claude?.windows[0]?.usedPercent).toBe(10)
})

it('accepts only the answer to the latest usage request to a host', () => {
  const { begin, complete, fail, invalidate, remove } = useRemoteUsageStore.getState()
  const entry = () => useRemoteUsageStore.getState().hosts.h!
  const old = begin('h')
  const refused = begin('h', true)
  // `refused` has replaced `old` as the latest request, so this answer changes nothing and the
  // entry stays pending.
  complete('h', old, [snapshot('late')])
  expect(entry()).toMatchObject({ pending: true, snapshots: [] })
  fail('h', refused, true)
  complete('h', begin('h'), [snapshot('claude'), snapshot('codex')])
  // A successful plain read clears `failed`, but only a completed refresh clears `updateRequired`.
  expect(entry()).toMatchObject({ updateRequired: true, failed: false })
  complete('h', begin('h', true), [snapshot('codex', 50), snapshot('fx')], true)
  expect(entry().snapshots.map(({ providerId }) => providerId)).toEqual(['claude', 'codex', 'fx'])
  expect(entry()).toMatchObject({ updateRequired: false })

  const dropped = begin('h')
  // Gives the entry a newer request number, so the empty answer below can't wipe the three known
  // snapshots.
  invalidate('h')
  complete('h', dropped, [])
  expect(entry()).toMatchObject({ pending: false, snapshots: { length: 3 } })
  const orphan = begin('h')
  remove('h')
  // A late answer must not bring back a removed host.
  complete('h', orphan, [])
  expect(useRemoteUsageStore.getState().hosts).toEqual({})
})

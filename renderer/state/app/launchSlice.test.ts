/*
 * Checks that a thread's queued launch, connection attempt, agent switch, steering message and
 * creation command survive interference from an earlier one. The first two tests run actions on a
 * store of their own and read back its state. The last calls functions that share one record per
 * thread id, without a store.
 */
import { expect, it } from 'vitest'
import {
  markHostThreadCreationFailed,
  pendingHostThreadCreation,
  recordHostThreadCreation,
  registerHostThreadRemoval,
} from '../threads/hostThreadCreation.ts'
import { createTestStore } from './testStore.ts'

it('returns the latest queued launch of a thread only once', async () => {
  const { queueThreadLaunch, consumeThreadLaunch } = (await createTestStore()).getState()
  queueThreadLaunch('t1', 'old', undefined, 'user-1', { mentionHandoff: true })
  // Queueing again replaces the whole launch, not just the prompt, so `user-1` and the mention
  // must vanish. The empty prompt still counts as queued, because consuming tests for undefined.
  queueThreadLaunch('t1', '', undefined, undefined, { providerSwitch: { fromAgentKind: 'codex' } })
  expect(consumeThreadLaunch('t1')).toEqual({ prompt: '', providerSwitch: { fromAgentKind: 'codex' } })
  expect(consumeThreadLaunch('t1')).toBeNull()
})

it('keeps the current connection, agent switch or steering message when an earlier one ends', async () => {
  const store = await createTestStore()
  const actions = store.getState()
  const old = actions.beginThreadConnecting('t1')
  const current = actions.beginThreadConnecting('t1')
  actions.finishThreadConnecting('t1', old)
  expect(store.getState().connectingThreadIds).toEqual({ t1: current })

  const release = actions.holdProviderSwitch('t1', 'codex')
  // Both holds are for the same thread, so the first release finds a different object in the map
  // and leaves `claude` in place.
  actions.holdProviderSwitch('t1', 'claude')
  release()
  expect(store.getState().pendingLaunchProviderSwitches).toEqual({ t1: { fromAgentKind: 'claude' } })

  actions.setPendingSteer('t1', { id: 'new', prompt: 'stop', stagedAt: 1 })
  actions.clearPendingSteer('t1', 'old')
  expect(store.getState().pendingSteerByThreadId).toHaveProperty('t1')
})

it('repeats the command that creates a thread unless the command has failed', async () => {
  const creation = { commandId: 'c1', replay: { prompt: 'go' } }
  recordHostThreadCreation('t1', creation)
  const settleRemoval = registerHostThreadRemoval('t1')
  // Recording the same command again must not lose the removal registered in between, which is
  // awaited below.
  recordHostThreadCreation('t1', creation)
  expect(pendingHostThreadCreation('t1')).toMatchObject(creation)
  settleRemoval(true)
  await expect(pendingHostThreadCreation('t1')?.removal).resolves.toBe(true)

  markHostThreadCreationFailed('t1', { metadataCreated: true })
  expect(pendingHostThreadCreation('t1')).toMatchObject({ metadataCreated: true })
  expect(pendingHostThreadCreation('t1')).not.toMatchObject({ commandId: 'c1' })
  expect(pendingHostThreadCreation('t1')).not.toHaveProperty('replay')
})

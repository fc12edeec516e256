/*
 * Checks that archiving a group with a working thread waits for the user's answer, and that this
 * answer decides whether the threads keep their group id. The fake host is started before the
 * store is filled, and the result is read once pending work has settled.
 */
import { afterEach, expect, it } from 'vitest'
import { useAskedQuestion } from '../../frame/controls/askToConfirm.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testThread } from '../../state/app/testStore.ts'
import { settled, startFakeHost, stopFakeHosts } from '../../threads/actions/testActions.ts'
import { archiveThreadGroup } from './threadGroups.ts'

afterEach(stopFakeHosts)

// Each row holds a name, the answer given, and the group ids expected for threads a and b.
it.each([
  ['changes nothing if the user refuses to stop its agents', false, ['g', 'g']],
  ['removes its threads from the group', true, [undefined, undefined]],
])('archiving a group %s', async (_name, isConfirmed, groups) => {
  startFakeHost()
  const group = { groupId: 'g', groupName: 'Bread' }
  const threads = [testThread('a', { ...group, status: 'working' }), testThread('b', group)]
  useAppStore.setState({ threads })
  archiveThreadGroup({ ...group, threads })
  useAskedQuestion.getState().asked?.answer(isConfirmed)
  await settled()
  expect(useAppStore.getState().threads.map(({ groupId }) => groupId)).toEqual(groups)
})

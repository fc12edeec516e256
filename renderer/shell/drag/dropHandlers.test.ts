import { afterEach, expect, it } from 'vitest'
import type { Experiment } from '../../contracts/records/automation/experiment.ts'
import { useExperimentsStore } from '../../state/app/useExperimentsStore.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testThread } from '../../state/app/testStore.ts'
import { dropHandlers } from './dropHandlers.ts'

afterEach(() => {
  useAppStore.setState(useAppStore.getInitialState(), true)
  useExperimentsStore.setState({ experiments: {} })
})

it.each<[string, Record<string, Experiment>, string | undefined]>([
  ['joins their group', {}, 'g'],
  ['does not join their experiment', { g: { id: 'g' } as Experiment }, undefined],
])('a thread that is dropped beside others %s', (_name, experiments, groupId) => {
  useExperimentsStore.setState({ experiments })
  useAppStore.setState({
    threads: [testThread('a', { groupId: 'g' }), testThread('x')],
    view: { kind: 'thread', panes: ['a'], activeGroupId: 'g' },
  })
  dropHandlers.onPaneDrop(
    { type: 'thread', threadId: 'x', projectId: 'p' },
    { kind: 'split-pane', paneId: 'a', edge: 'right' },
  )
  const { view, threads } = useAppStore.getState()
  expect(view).toMatchObject({ panes: ['a', 'x'] })
  expect(threads.find(({ id }) => id === 'x')?.groupId).toBe(groupId)
})

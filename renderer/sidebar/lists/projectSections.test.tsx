/*
 * Checks that the mark of a waiting thread moves to the row that hides it, while a group, a
 * worktree and finally the whole project are collapsed.
 */
import { expect, it } from 'vitest'
import { render } from 'vitest-browser-react'
import { useAppStore } from '../../state/app/store.ts'
import { testProject, testThread } from '../../state/app/testStore.ts'
import { threadGroupKey } from '../model/listEntries.ts'
import { useSidebarUiStore } from '../useSidebarUiStore.ts'
import { ProjectSections } from './ProjectSections.tsx'

it('marks the collapsed row that hides a thread waiting for the user', async () => {
  const inGroup = { groupId: 'g', groupName: 'Prices' }
  const inWorktree = { worktreePath: '/w', worktreeBranch: 'cart' }
  const project = testProject('p1')
  useAppStore.setState({
    projects: [project],
    threads: [
      testThread('calm', inGroup),
      testThread('asks', { ...inGroup, status: 'needs_reply' }),
      testThread('calm too', inWorktree),
      testThread('asks too', { ...inWorktree, status: 'needs_approval' }),
    ],
  })
  // Starts with everything expanded, whatever the store held before.
  useSidebarUiStore.setState({ collapsedProjects: {}, collapsedWorktrees: {} })
  const { setWorktreeCollapsed, setProjectCollapsed } = useSidebarUiStore.getState()
  const { getByRole } = await render(<ProjectSections projects={[project]} />)
  const marks = getByRole('img', { name: 'Waiting for you' })
  // Names the row around each mark by the text of its first button, in document order.
  const rows = () =>
    marks.elements().map((mark) => mark.closest('.sidebar-row')?.querySelector('[role=button]')?.textContent)
  // Polled, because React renders a store change some time after the setter returns.
  await expect.poll(rows).toEqual(['asks', 'asks too'])
  setWorktreeCollapsed(threadGroupKey('g'), true)
  await expect.poll(rows).toEqual(['Prices', 'asks too'])
  // A worktree is collapsed by its path, a group by a key made from its id.
  setWorktreeCollapsed('/w', true)
  await expect.poll(rows).toEqual(['Prices', 'cart'])
  // Both waiting threads are now hidden by the same row, which carries one mark, not two.
  setProjectCollapsed('p1', true)
  await expect.poll(rows).toEqual(['p1'])
})

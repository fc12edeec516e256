/*
 * Runs built-in commands against real stores to check which thread or project they pick. The first
 * test moves the focus into a sidebar row, and the second starts from an open thread of the Home
 * project.
 */
import { expect, it } from 'vitest'
import { render } from 'vitest-browser-react'
import { HOME_PROJECT_ID } from '../../contracts/records/projects/project.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { useSidebarUiStore } from '../../sidebar/useSidebarUiStore.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testProject, testThread } from '../../state/app/testStore.ts'
import { runCommand } from './command.ts'
import { listBuiltinCommands } from './listBuiltinCommands.ts'
import { resolveCommandTarget } from './resolveCommandTarget.ts'

it('renames the thread whose row has the focus, not the one that is open', async () => {
  useAppStore.setState({
    threads: [testThread('open'), testThread('other')],
    view: { kind: 'thread', panes: ['open'] },
    focusedPaneId: 'open',
  })
  // The attribute on the wrapper is all that makes this a sidebar row for the lookup.
  const { getByRole } = await render(
    <div data-sidebar-thread="other">
      <button type="button">Other</button>
    </div>,
  )
  const rename = listBuiltinCommands().find(({ id }) => id === 'thread.rename')!
  // A function, because the store must be read again after each run.
  const renamed = () => useSidebarUiStore.getState().editingThreadId
  // Nothing in the row has the focus yet, so the command falls back to the open thread.
  runCommand(rename)
  expect(renamed()).toBe('open')
  // The button has no thread ID itself. The lookup climbs from it to the wrapper.
  getByRole('button').element().focus()
  runCommand(rename)
  expect(renamed()).toBe('other')
})

it.each(['thread.new', 'thread.new.panel'])(
  'creates a thread outside Home if Home is disabled, even if a thread of Home is open: %s',
  async (commandId) => {
    useSharedSettingsStore.setState({ homeScopeEnabled: false })
    useAppStore.setState({
      projects: [testProject(HOME_PROJECT_ID), testProject('p1')],
      threads: [testThread('open', { projectId: HOME_PROJECT_ID })],
      view: { kind: 'thread', panes: ['open'] },
      focusedPaneId: 'open',
    })
    // The open thread belongs to Home, so without the check for the disabled setting the command
    // would stay in Home. `p1` is the only other project.
    runCommand(listBuiltinCommands().find(({ id }) => id === commandId)!)
    // Polls, because the new thread may open only after `runCommand` has returned.
    await expect.poll(() => resolveCommandTarget().project?.id).toBe('p1')
  },
)

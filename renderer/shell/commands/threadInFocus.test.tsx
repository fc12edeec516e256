import { expect, it } from 'vitest'
import { render } from 'vitest-browser-react'
import { useSidebarUiStore } from '../../sidebar/useSidebarUiStore.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testThread } from '../../state/app/testStore.ts'
import { runCommand } from './command.ts'
import { listBuiltinCommands } from './listBuiltinCommands.ts'

it('renames the thread whose row has the focus, not the one that is open', async () => {
  useAppStore.setState({
    threads: [testThread('open'), testThread('other')],
    view: { kind: 'thread', panes: ['open'] },
    focusedPaneId: 'open',
  })
  const { getByRole } = await render(
    <div data-sidebar-thread="other">
      <button type="button">Other</button>
    </div>,
  )
  const rename = listBuiltinCommands().find(({ id }) => id === 'thread.rename')!
  const renamed = () => useSidebarUiStore.getState().editingThreadId
  runCommand(rename)
  expect(renamed()).toBe('open')
  getByRole('button').element().focus()
  runCommand(rename)
  expect(renamed()).toBe('other')
})

/*
 * Renders the home view with two threads, then declares one of them a side chat while the view is
 * mounted.
 */
import { expect, it } from 'vitest'
import { render } from 'vitest-browser-react'
import { replaceSideChatThreadIds } from '../../state/app/sideChats.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testProject, testThread } from '../../state/app/testStore.ts'
import { setSideChatPanelEntries } from '../../thread-pane/side-chat/useSideChatPanelStore.ts'
import { HomeView } from './HomeView.tsx'

it('removes a thread from the list when it turns out to be a side chat', async () => {
  const source = testThread('Rye')
  useAppStore.setState({ projects: [testProject('p1')], threads: [source, testThread('Side chat: Rye')] })
  const screen = await render(<HomeView />)
  await expect.element(screen.getByText('Side chat: Rye')).toBeVisible()
  // The same string is the visible text above and the id here.
  replaceSideChatThreadIds(['Side chat: Rye'])
  setSideChatPanelEntries(null, [
    { id: 'one', source, title: '', context: null, prompt: '', autoStart: false },
  ])
  await expect.element(screen.getByText('Side chat: Rye')).not.toBeInTheDocument()
  // The thread that the side chat belongs to must stay in the list.
  await expect.element(screen.getByText('Rye')).toBeVisible()
})

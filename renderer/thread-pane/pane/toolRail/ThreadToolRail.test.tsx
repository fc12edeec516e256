/*
 * Checks how the tool menu behaves with two threads side by side, where one side panel serves
 * whichever pane has the focus. The same button must open the menu when it is pressed in the
 * unfocused pane, but close the panel once its own pane has the focus.
 */
import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { PaneFocus } from '../../../shell/panes/PaneFocus.tsx'
import { useAppStore } from '../../../state/app/store.ts'
import { testProject, testThread } from '../../../state/app/testStore.ts'
import { usePanelStore } from '../../../state/panels/usePanelStore.ts'
import { selectFocusedPaneId } from '../../../state/selectors/panes.ts'
import '../../../theme/theme.css'
import { ThreadToolRail } from './ThreadToolRail.tsx'

it.each(['Thread info', 'Notes'])(
  'a click on “%s” in another pane focuses that pane and keeps the panel open',
  async (name) => {
    // The stores are shared by both runs of this test, so the panel left by one must not leak into
    // the next.
    usePanelStore.getState().closeAllPanels()
    useAppStore.setState({
      projects: [testProject('shop'), testProject('tides')],
      threads: [testThread('left', { projectId: 'shop' }), testThread('right', { projectId: 'tides' })],
      view: { kind: 'thread', panes: ['left', 'right'] },
      focusedPaneId: 'left',
    })
    await render(
      <>
        <PaneFocus paneId="left">
          <textarea />
          <ThreadToolRail threadId="left" projectId="shop" paneCount={2} />
        </PaneFocus>
        <PaneFocus paneId="right">
          <ThreadToolRail threadId="right" projectId="tides" paneCount={2} />
        </PaneFocus>
      </>,
    )
    await page.getByRole('textbox').click()
    const buttons = page.getByRole('button', { name: 'Thread tools' })
    const choice = page.getByRole('menuitem', { name })
    const shown = () => {
      const { threadDocksPanelOpen, notesPanelOpen } = usePanelStore.getState()
      return [selectFocusedPaneId(useAppStore.getState()), threadDocksPanelOpen || notesPanelOpen]
    }
    await buttons.first().click()
    await choice.click()
    expect(shown()).toEqual(['left', true])
    // This press moves the focus to the right pane while the panel is open. The menu must still
    // appear, or the next click would find no item to choose.
    await buttons.last().click()
    await choice.click()
    expect(shown()).toEqual(['right', true])
    // Wait until the menu has gone, so that the next click reaches the button.
    await expect.element(choice).not.toBeInTheDocument()
    await buttons.last().click()
    expect(shown()).toEqual(['right', false])
  },
)

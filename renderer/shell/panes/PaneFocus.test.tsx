import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { useAppStore } from '../../state/app/store.ts'
import { selectFocusedPaneId } from '../../state/selectors/panes.ts'
import { ThreadDockBubbleButton } from '../../thread-pane/docks/kit/ThreadDockBubbleButton.tsx'
import { PaneFocus } from './PaneFocus.tsx'

it("opens what belongs to the pressed pane though another one's message has the keys", async () => {
  useAppStore.setState({ view: { kind: 'thread', panes: ['left', 'right'] } })
  const opened: (string | null)[] = []
  const open = () => opened.push(selectFocusedPaneId(useAppStore.getState()))
  const pill = (label: string) => <ThreadDockBubbleButton label={label} onPress={open} />
  await render(
    <>
      <PaneFocus paneId="left">
        <textarea />
        {pill('Plan')}
      </PaneFocus>
      <PaneFocus paneId="right">
        {pill('Goal')}
        <div data-quorvane-composer="">{pill('Stop')}</div>
      </PaneFocus>
    </>,
  )
  const message = page.getByRole('textbox')
  await message.click()
  await page.getByRole('button', { name: 'Plan' }).click()
  await page.getByRole('button', { name: 'Stop' }).click()
  await expect.element(message).toHaveFocus()
  await page.getByRole('button', { name: 'Goal' }).click()
  expect(opened).toEqual(['left', 'left', 'right'])
})

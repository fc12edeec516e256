/*
 * Checks in a real browser where the focus goes after a press on the files button of a project
 * row. Both tests share one setup, which installs the focus effects, renders a message box beside
 * the button, clicks the box and then presses the button. The touch test replaces `matchMedia` and
 * refreshes the viewport values before that setup runs.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { refreshViewportAttributes } from '../../runtime/values/viewport.ts'
import { useAppStore } from '../../state/app/store.ts'
import { testProject } from '../../state/app/testStore.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { returnLostFocus } from '../../shell/effects/returnLostFocus.ts'
import { writeOnAfterPress } from '../../shell/effects/writeOnAfterPress.ts'
import { FilesButton } from './rowControls.tsx'

async function showFiles() {
  onTestFinished(returnLostFocus())
  onTestFinished(writeOnAfterPress())
  useAppStore.setState({ projects: [testProject('p1')] })
  await render(
    <>
      <input aria-label="Message" data-writes-on />
      <FilesButton projectId="p1" name="Bakery" />
    </>,
  )
  await page.getByRole('textbox').click()
  await page.getByRole('button', { name: 'Files in Bakery' }).click()
  expect(usePanelStore.getState().filesPanelContext?.projectId).toBe('p1')
}

it('returns the focus to the message box after a click has opened the files', async () => {
  await showFiles()
  await expect.element(page.getByRole('textbox')).toHaveFocus()
})

it("closes a tablet's keyboard when the user opens the files", async () => {
  const isTouched = { matches: true, addEventListener() {}, removeEventListener() {} }
  const media = vi.spyOn(window, 'matchMedia').mockReturnValue(isTouched as unknown as MediaQueryList)
  refreshViewportAttributes()
  // The mock has to go before the refresh, which would otherwise read the touch answers again.
  onTestFinished(() => {
    media.mockRestore()
    refreshViewportAttributes()
  })
  await showFiles()
  // Without this pause, the check could pass before a late return of the focus.
  await new Promise((resolve) => setTimeout(resolve, 250))
  await expect.element(page.getByRole('textbox')).not.toHaveFocus()
})

import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { useAppStore } from '../../state/app/store.ts'
import { testProject } from '../../state/app/testStore.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { FilesButton } from './rowControls.tsx'

it('leaves the keys to the message when it shows files: the next blank hid them again', async () => {
  useAppStore.setState({ projects: [testProject('p1')] })
  await render(
    <>
      <input aria-label="Message" />
      <FilesButton projectId="p1" name="Bakery" />
    </>,
  )
  await page.getByRole('textbox').click()
  await page.getByRole('button', { name: 'Files of Bakery' }).click()
  expect(usePanelStore.getState().filesPanelContext?.projectId).toBe('p1')
  await expect.element(page.getByRole('textbox')).toHaveFocus()
})

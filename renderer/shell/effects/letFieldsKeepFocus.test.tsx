import { expect, it, onTestFinished } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { useAppStore } from '../../state/app/store.ts'
import { letFieldsKeepFocus } from './letFieldsKeepFocus.ts'

it('a composer that comes late takes the focus from no field to which the user has gone meanwhile', async () => {
  onTestFinished(letFieldsKeepFocus())
  await render(
    <>
      <input aria-label="Search threads" />
      <button type="button">Show browser</button>
      <input aria-label="Address" />
      <div data-quorvane-composer="">
        <textarea aria-label="Message" />
      </div>
    </>,
  )
  const { requestComposerFocus } = useAppStore.getState()
  const wanted = () => useAppStore.getState().pendingComposerFocusThreadId
  await page.getByRole('textbox', { name: 'Search threads' }).click()
  requestComposerFocus('late')
  await page.getByRole('button').click()
  await page.getByRole('textbox', { name: 'Message' }).click()
  expect(wanted()).toBe('late')
  await page.getByRole('textbox', { name: 'Address' }).click()
  expect(wanted()).toBeNull()
})

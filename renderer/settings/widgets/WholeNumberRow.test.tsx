/*
 * Checks that a number still being typed is saved on `beforeunload`, when the field hasn't lost
 * the focus.
 */
import { expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { page } from 'vitest/browser'
import { THREADS_ROWS } from '../search/rows/threads.ts'
import { WholeNumberRow } from './WholeNumberRow.tsx'

it('saves a typed number before the page reloads', async () => {
  const onChange = vi.fn()
  await render(<WholeNumberRow row={THREADS_ROWS.autoArchiveDoneAfter} value={3} onChange={onChange} />)
  await page.getByRole('spinbutton').fill('17')
  // Filling the field doesn't blur it, so the edit is still pending here.
  expect(onChange).not.toHaveBeenCalled()
  window.dispatchEvent(new Event('beforeunload'))
  expect(onChange).toHaveBeenCalledExactlyOnceWith(17)
})

/*
 * Renders the profile editor in a browser, types into it, presses Escape and confirms, to check
 * that leaving with unsaved input takes a second step before the dialog closes.
 */
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../../theme/theme.css'
import { AskedConfirmation } from '../../../frame/controls/AskedConfirmation.tsx'
import { ProfileIdentityEditor } from './ProfileIdentityEditor.tsx'

it('asks before it drops what was typed', async () => {
  const onClose = vi.fn()
  const identity = { name: 'Ada', handle: 'ada', avatarColor: '' }
  await render(
    <>
      <ProfileIdentityEditor open identity={identity} onClose={onClose} onSave={() => Promise.resolve()} />
      <AskedConfirmation />
    </>,
  )
  await page.getByRole('textbox', { name: 'Handle' }).fill('baker')
  await userEvent.keyboard('{Escape}')
  await page.getByRole('button', { name: 'Discard' }).click()
  // Polling retries the check, so the call may arrive some time after the click.
  await expect.poll(() => onClose).toHaveBeenCalledOnce()
})

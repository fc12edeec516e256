/*
 * Checks that starting a voice conversation on a touch device takes the focus from the message
 * field, since a focused field keeps the on-screen keyboard open.
 */
import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { VoiceConversationButton } from './VoiceConversation.tsx'

it("hides a phone's keyboard when the user starts a voice conversation", async () => {
  vi.spyOn(window, 'matchMedia').mockImplementation((query) => {
    // Only queries for a coarse pointer match, which makes the test browser look like a phone.
    const matches = query.includes('coarse')
    return { matches, addEventListener() {}, removeEventListener() {} } as unknown as MediaQueryList
  })
  const onStart = vi.fn()
  await render(
    <>
      <input aria-label="Message" />
      <VoiceConversationButton scopeId="t" onStart={onStart} />
    </>,
  )
  await page.getByRole('textbox').click()
  await page.getByRole('button', { name: 'Start a voice conversation' }).click()
  expect(onStart).toHaveBeenCalledOnce()
  await expect.element(page.getByRole('textbox')).not.toHaveFocus()
})

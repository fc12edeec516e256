/*
 * Fills in the feedback dialog step by step in a browser and checks that each hint about a minimum
 * length appears, and that Send becomes enabled once both texts are long enough.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { page } from 'vitest/browser'
import { FeedbackDialog } from './FeedbackDialog.tsx'

afterEach(() => {
  vi.unstubAllEnvs()
  vi.unstubAllGlobals()
})

it('shows how many characters are missing until a report can be sent', async () => {
  vi.stubEnv('VITE_FEEDBACK_URL', 'https://feedback.example')
  // Answers the dialog's question whether feedback is available.
  vi.stubGlobal('fetch', async () => Response.json({ enabled: true }))
  await render(<FeedbackDialog isOpen onOpenChange={() => {}} />)
  const send = page.getByRole('button', { name: 'Send' })
  await page.getByRole('textbox', { name: 'Title' }).fill('Cart')
  await expect.element(page.getByText('At least 5 characters')).toBeVisible()
  await page.getByRole('textbox', { name: 'Title' }).fill('The cart forgets')
  // These 12 characters are below the minimum of 20. The later text has 27.
  await page.getByRole('textbox', { name: 'What happened' }).fill('It is empty.')
  await expect.element(page.getByText('At least 20 characters')).toBeVisible()
  await expect.element(send).toBeDisabled()
  await page.getByRole('textbox', { name: 'What happened' }).fill('It is empty after a reload.')
  await expect.element(send).toBeEnabled()
})

/*
 * Checks with a simulated keyboard that the floating button gives way and comes back.
 */
import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { PrAskFloatingButton } from './PrAskPanel.tsx'
import type { PrAskSession } from './askSession.ts'

it("hides the button for questions about a pull request while a tablet's keyboard is open", async () => {
  const session = { available: true, open: false } as PrAskSession
  await render(<PrAskFloatingButton session={session} />)
  const button = page.getByRole('button')
  await expect.element(button).toBeInTheDocument()
  const visual = window.visualViewport!
  // An own property shadows the browser's getter, so the visible area seems 300 pixels shorter
  // than the window. Deleting the property below brings the real height back.
  Object.defineProperty(visual, 'height', { configurable: true, get: () => innerHeight - 300 })
  visual.dispatchEvent(new Event('resize'))
  await expect.element(button).not.toBeInTheDocument()
  Reflect.deleteProperty(visual, 'height')
  visual.dispatchEvent(new Event('resize'))
  await expect.element(button).toBeInTheDocument()
})

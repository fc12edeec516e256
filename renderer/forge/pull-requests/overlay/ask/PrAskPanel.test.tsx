import { expect, it, onTestFinished, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { PrAskFloatingButton } from './PrAskPanel.tsx'
import type { PrAskSession } from './askSession.ts'

it("leaves the little room above a tablet's keyboard to the comment that is written there", async () => {
  const session = { available: true, open: false } as PrAskSession
  await render(<PrAskFloatingButton session={session} />)
  const button = page.getByRole('button')
  await expect.element(button).toBeInTheDocument()
  const visual = window.visualViewport!
  Object.defineProperty(visual, 'height', { configurable: true, get: () => innerHeight - 300 })
  visual.dispatchEvent(new Event('resize'))
  await expect.element(button).not.toBeInTheDocument()
  Reflect.deleteProperty(visual, 'height')
  visual.dispatchEvent(new Event('resize'))
  await expect.element(button).toBeInTheDocument()
})

it.each([
  ['a tablet whose keyboard makes the page shorter', 'Linux; Android 15', 0],
  ['a desktop with a lower window', 'X11; Linux x86_64', 1],
])('knows %s', async (_what, system, shown) => {
  const agent = vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue(`Mozilla/5.0 (${system})`)
  onTestFinished(async () => {
    agent.mockRestore()
    await page.viewport(1280, 800)
  })
  await page.viewport(1280, 800)
  const session = { available: true, open: false } as PrAskSession
  await render(<PrAskFloatingButton session={session} />)
  const resized = new Promise((resolve) => window.visualViewport!.addEventListener('resize', resolve))
  await page.viewport(1280, 450)
  await resized
  // Time to be drawn anew.
  await new Promise((resolve) => setTimeout(resolve, 50))
  await expect.poll(() => page.getByRole('button').elements().length).toBe(shown)
})

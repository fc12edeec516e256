import { afterEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../theme/theme.css'
import { PrChecksSummary } from './PrChecksSummary.tsx'

const client = vi.hoisted(() => ({ hasMouse: true }))
vi.mock('../../runtime/clientRuntime.ts', async (load) => ({
  ...(await load<object>()),
  isRemoteHttpWebsocketTransport: () => true,
}))
// A headless browser reports neither mouse nor touch, so the tests choose one of them.
vi.mock('../../frame/util/useMediaQuery.ts', () => ({ useMediaQuery: () => client.hasMouse }))
afterEach(() => void Object.assign(client, { hasMouse: true }))

const ring = page.getByRole('button', { name: 'No checks' })
const list = page.getByText('No checks are reported.')
const afterHoverTimes = () => new Promise((resolve) => setTimeout(resolve, 500))

const show = () =>
  render(
    <div style={{ padding: 300 }}>
      <PrChecksSummary checks={[]} projectId="p1" />
    </div>,
  )

it('shows the checks as long as the pointer stays on the button', async () => {
  await show()
  await ring.hover()
  await expect.element(list).toBeVisible()
  const shown = list.element()
  await afterHoverTimes()
  expect(shown.isConnected).toBe(true)
})

it("doesn't reopen a closed sheet when the browser sends mouse events after a touch", async () => {
  client.hasMouse = false
  await show()
  await ring.click()
  await expect.element(list).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.element(list).not.toBeInTheDocument()
  const enter = new PointerEvent('pointerover', { bubbles: true, pointerType: 'mouse' })
  ring.element().dispatchEvent(enter)
  await afterHoverTimes()
  await expect.element(list).not.toBeInTheDocument()
})

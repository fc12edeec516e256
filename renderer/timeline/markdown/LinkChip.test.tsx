import { expect, it, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { callHost } from '../../runtime/bridge.ts'
import { LinkChip } from './LinkChip.tsx'

vi.mock('../../runtime/bridge.ts', async (original) => ({ ...(await original<object>()), callHost: vi.fn() }))

/**
 * Waits until tooltips have their normal delay again. Right after a tooltip has closed, the next one opens
 * immediately.
 */
const restAWhile = () => new Promise((done) => setTimeout(done, 900))

it("loads a page's title only after hovering over its link, and never for an address with a query", async () => {
  vi.mocked(callHost)
    .mockClear()
    .mockResolvedValue({ title: 'Bread', description: 'How to bake it' } as never)
  const addresses = [
    'https://a.example/passed',
    'https://b.example/?read=secret',
    `https://c.example/${crypto.randomUUID()}`,
  ]
  await render(
    <>
      <button>Elsewhere</button>
      {addresses.map((href) => (
        <p key={href}>
          <LinkChip href={href}>{href}</LinkChip>
        </p>
      ))}
    </>,
  )
  const link = (index: number) => page.getByRole('link', { name: addresses[index]! })
  await page.getByRole('button', { name: 'Elsewhere' }).hover()
  await restAWhile()
  // Simulate the pointer's events. On a busy machine, a real pointer would stay over the link too long.
  for (const type of ['pointerover', 'pointerout'])
    link(0)
      .element()
      .dispatchEvent(new PointerEvent(type, { bubbles: true, pointerType: 'mouse' }))
  await restAWhile()
  await link(1).hover()
  await expect.element(page.getByRole('tooltip')).toBeVisible()
  await link(2).hover()
  await expect.element(page.getByText('How to bake it')).toBeVisible()
  const asked = vi.mocked(callHost).mock.calls.filter(([name]) => name === 'resolveLinkMetadata')
  expect(asked).toEqual([['resolveLinkMetadata', { url: addresses[2] }]])
})

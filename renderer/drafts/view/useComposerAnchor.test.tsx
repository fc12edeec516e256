/*
 * Checks in a real browser that the focused composer scrolls to its end when its container becomes
 * too low for it, first through a smaller container and then through more text.
 */
import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { useComposerAnchor } from './useComposerAnchor.ts'

function Draft({ height, lines }: { height: number; lines: number }) {
  const { containerRef, blockRef, spacerRef } = useComposerAnchor(true)
  return (
    <div ref={containerRef} data-testid="page" style={{ height, overflowY: 'auto' }}>
      <div ref={spacerRef} />
      <div ref={blockRef}>
        <h1 style={{ height: 120 }}>New thread</h1>
        <div role="textbox" contentEditable style={{ height: lines * 20 }} />
        <button type="button">Send</button>
      </div>
    </div>
  )
}

it('keeps the Send button visible while the on-screen keyboard leaves little room', async () => {
  const { rerender } = await render(<Draft height={500} lines={2} />)
  const isInSight = () => {
    const [view, send] = [page.getByTestId('page'), page.getByRole('button')].map((one) => one.element())
    return send!.getBoundingClientRect().bottom <= view!.getBoundingClientRect().bottom
  }
  // The hook scrolls to the end only while an editable element inside the block has the focus.
  await page.getByRole('textbox').click()
  // The heading (120) and two lines (2 × 20) already fill 160 pixels, so the button is out of
  // sight without scrolling.
  await rerender(<Draft height={160} lines={2} />)
  await expect.poll(isInSight).toBe(true)
  await rerender(<Draft height={160} lines={5} />)
  await expect.poll(isInSight).toBe(true)
})

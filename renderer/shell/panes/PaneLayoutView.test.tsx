/*
 * Renders two panes side by side in a room of fixed width, then shrinks the room step by step. The
 * focus is on the right pane, the one that would be cut off first if the layout simply overflowed.
 * The theme's styles are imported because the test measures real positions.
 */
import { expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { useAppStore } from '../../state/app/store.ts'
import type { PaneLayout } from '../../state/view/paneLayout.ts'
import '../../theme/theme.css'
import { StaticDndProvider } from '../drag/StaticDndProvider.tsx'
import { PaneLayoutView } from './PaneLayoutView.tsx'

/**
 * The same ids serve as panes in the store, leaves of the layout and labels of the regions, and
 * they must match for the focused pane to be found.
 */
const PANES = ['left', 'right']

it('keeps the focused pane fully visible while a side panel takes more and more space', async () => {
  useAppStore.setState({ view: { kind: 'thread', panes: PANES }, focusedPaneId: 'right' })
  const layout: PaneLayout = {
    kind: 'split',
    axis: 'vertical',
    children: PANES.map((paneId) => ({ kind: 'leaf', paneId })),
  }
  const panes = PANES.map((paneId) => ({
    paneId,
    domKey: paneId,
    isResting: false,
    content: (
      <section data-pane-id={paneId} aria-label={paneId} className="size-full">
        {paneId}
      </section>
    ),
  }))
  await render(
    <StaticDndProvider>
      <div data-testid="room" className="flex h-40 flex-col" style={{ width: 800 }}>
        <PaneLayoutView layout={layout} panes={panes} />
      </div>
    </StaticDndProvider>,
  )
  const room = page.getByTestId('room').element() as HTMLElement
  const right = page.getByRole('region', { name: 'right' })
  // Tells by how many pixels the right pane sticks out of the room. If the room ends at 600 and
  // the pane at 650, the result is 50, and zero or less means that its right edge is visible.
  const hidden = () => right.element().getBoundingClientRect().right - room.getBoundingClientRect().right
  // At some width, the panes can't become narrower, and only a part of them is visible. That part must
  // include the focused pane, which is on the right.
  for (const width of [600, 500, 400]) {
    room.style.width = `${width}px`
    // Polls because the layout may adjust only after the resize. One pixel is allowed for
    // fractional positions.
    await expect.poll(hidden).toBeLessThanOrEqual(1)
  }
})

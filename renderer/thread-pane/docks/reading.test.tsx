/*
 * Checks in a real browser that panels keep or set the right scroll position: a step change in the
 * plan must not move the panel, and a task's output must open at its end. Both depend on real
 * layout.
 */
import { afterEach, expect, it } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../theme/theme.css'
import { startFakeHost, stopFakeHosts } from '../../threads/actions/testActions.ts'
import { BackgroundTaskRow } from './backgroundTasks/BackgroundTaskRow.tsx'
import { TodoDock } from './TodoDock.tsx'

afterEach(stopFakeHosts)

it("keeps the scroll position below the plan when the plan's next step begins", async () => {
  // The paragraph of 900px in a panel of 200px makes at least 700px scrollable, so the position
  // 600 below can be reached whatever the height of the plan.
  const plan = (activeIndex: number) => (
    <div data-testid="panel" style={{ height: 200, overflowY: 'auto' }}>
      <TodoDock
        state={{
          sourceItemId: 'plan',
          sourceKind: 'steps',
          itemState: 'started',
          activeIndex,
          steps: ['Knead', 'Bake'].map((text, index) => ({
            text,
            status: index === activeIndex ? 'in_progress' : 'pending',
          })),
        }}
        placement="right"
        collapsed={false}
        onCollapsedChange={() => {}}
        onRetire={() => {}}
      />
      <p style={{ height: 900 }}>Files</p>
    </div>
  )
  const { rerender } = await render(plan(0))
  const panel = page.getByTestId('panel').element()
  panel.scrollTop = 600
  await rerender(plan(1))
  // Wait until the second step is marked as current. Otherwise the position could be read before
  // the change that might move it.
  await expect.element(page.getByTitle('Bake')).toHaveAttribute('aria-current', 'step')
  expect(panel.scrollTop).toBe(600)
})

it('opens the output of a background task at its last line', async () => {
  const output = Array.from({ length: 900 }, (_, index) => `line ${index + 1}`).join('\n')
  startFakeHost({
    invokeThreadSessionAction: () => ({ output, totalBytes: output.length, truncated: false }),
  })
  await render(
    <ul>
      <BackgroundTaskRow
        threadId="t1"
        placement="right"
        task={{
          taskId: 'server',
          kind: 'command',
          category: 'command',
          description: 'Serve the shop',
          outputAction: { id: 'read' },
        }}
      />
    </ul>,
  )
  await page.getByRole('button', { name: /Serve the shop/ }).click()
  const region = page.getByRole('region', { name: 'Output' })
  await expect.element(region.getByText('line 900')).toBeVisible()
  // Visibility alone doesn't prove that the region has scrolled to the end, so compare the bottom
  // edges.
  const end = () => region.element().querySelector('pre')!.getBoundingClientRect().bottom
  // Polls because the scrolling may follow the rendering of the text. The extra pixel allows for
  // fractional layout sizes.
  await expect.poll(() => end() <= region.element().getBoundingClientRect().bottom + 1).toBe(true)
})

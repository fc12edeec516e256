/*
 * Runs the sheet in a browser window of a phone's size and checks dragging, closing, the on-screen
 * keyboard and stacked sheets. Drags are sent as scripted pointer events, and the exact distances
 * that decide their outcome are also checked directly on `endOfDrag`. Closing is animated, so
 * tests poll until no sheet is left in the page before they go on. States that last only a moment
 * are recorded while they happen, by an observer or in the `onClose` callback.
 */
import { useState } from 'react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import '../../../theme/theme.css'
import { AskedConfirmation } from '../AskedConfirmation.tsx'
import { useConfirmBeforeLeaving } from '../leavePage.ts'
import { MobileSheet } from './MobileSheet.tsx'
import { endOfDrag } from './sheetDrag.ts'

beforeEach(() => page.viewport(390, 800))
// Removes the fake `visualViewport` of the keyboard test and restores the larger window, even if a
// test fails.
afterEach(async () => {
  vi.unstubAllGlobals()
  await page.viewport(1280, 800)
})

/**
 * A function, so that `expect.poll` counts the sheets anew at each attempt.
 */
const sheets = () => document.querySelectorAll('.m-sheet').length
const sheet = () => document.querySelector('.m-sheet')!

async function pressBeside() {
  // Wait, because an earlier press would count as the second half of a double click on the button that opened
  // the sheet.
  await new Promise((resolve) => setTimeout(resolve, 500))
  // This corner lies above the sheet, which rests at the bottom of the window.
  await userEvent.click(document.body, { position: { x: 9, y: 9 } })
}

/**
 * Drags the grabber down by a number of pixels, or up if the number is negative. Only the distance
 * counts, so the starting height of 400 is arbitrary.
 */
function drag(by: number) {
  const grabber = document.querySelector('.m-sheet-grabber')!
  grabber.setPointerCapture = () => {} // Only real pointers can be captured.
  const send = (type: string, clientY: number) =>
    grabber.dispatchEvent(new PointerEvent(type, { pointerId: 7, clientY, bubbles: true }))
  send('pointerdown', 400)
  // The sheet judges a drag by its last move and doesn't read the position of the release, so this
  // event can't be left out.
  send('pointermove', 400 + by)
  send('pointerup', 400 + by)
}

function Opener({ onClosed = () => {} }: { onClosed?: () => void }) {
  const [isOpen, setOpen] = useState(false)
  return (
    <>
      <button type="button" onClick={() => setOpen(true)}>
        Open
      </button>
      <MobileSheet
        isOpen={isOpen}
        label="Options"
        onClose={() => {
          setOpen(false)
          onClosed()
        }}
      >
        {({ expanded }) => <p>{expanded ? 'Everything' : 'The first few'}</p>}
      </MobileSheet>
    </>
  )
}

it('dragging a sheet up expands it, and dragging it down first collapses and then closes it', async () => {
  const onClosed = vi.fn()
  await render(<Opener onClosed={onClosed} />)
  const opener = page.getByRole('button', { name: 'Open' })
  await opener.click()
  await expect.element(page.getByRole('dialog', { name: 'Options' })).toBeInTheDocument()

  // Dragging up by 57 px expands the sheet. From there, 100 px down is enough to collapse it but
  // not to close it. Once collapsed, it stays open after 80 px and closes after 81 px.
  drag(-57)
  await expect.element(page.getByText('Everything')).toBeInTheDocument()
  drag(100)
  await expect.element(page.getByText('The first few')).toBeInTheDocument()
  drag(80)
  expect(onClosed).not.toHaveBeenCalled()
  drag(81)
  // Checked without waiting: a controlled sheet reports at once that it should close, and the
  // animation follows when `isOpen` becomes false.
  expect(onClosed).toHaveBeenCalledOnce()
  await expect.poll(sheets).toBe(0)
  await expect.element(opener).toHaveFocus()
})

it('a sheet that was dragged down moves back up if the user keeps its half-filled form', async () => {
  function Form() {
    // Marks the form as edited for as long as it is shown, so the sheet asks before it closes.
    useConfirmBeforeLeaving(true)
    return <p>Half filled</p>
  }
  await render(
    <>
      <MobileSheet isOpen label="Options" onClose={() => {}}>
        <Form />
      </MobileSheet>
      <AskedConfirmation />
    </>,
  )
  const top = () => Math.round(sheet().getBoundingClientRect().top)
  // While the sheet is still sliding in, its top edge would give a wrong resting position.
  await expect.poll(() => sheet().getAnimations().length).toBe(0)
  const atRest = top()
  drag(200)
  // 200 px is far enough to close the sheet, so it stays where it was released until the question
  // is answered. Cancelling then moves it back.
  await expect.poll(top).toBeGreaterThan(atRest)
  await page.getByRole('button', { name: 'Cancel' }).click()
  await expect.poll(top).toBe(atRest)
})

it('a sheet uses most of the height of a small phone in landscape, and scrolls higher content', async () => {
  // The content is 900 px high in a window of 360 px, so the sheet has to scroll. `flex: 'none'`
  // keeps the block from shrinking to fit.
  await page.viewport(664, 360)
  await render(
    <MobileSheet isOpen label="Branch" onClose={() => {}}>
      <div style={{ flex: 'none', height: 900 }} />
    </MobileSheet>,
  )
  await expect.poll(() => sheet().getBoundingClientRect().height).toBeGreaterThan(300)
  await userEvent.wheel(sheet(), { delta: { y: 100 } })
  await expect.poll(() => sheet().scrollTop).toBeGreaterThan(0)
})

it('a sheet closes with Escape and with a press beside it', async () => {
  await render(<Opener />)
  for (const close of [() => userEvent.keyboard('{Escape}'), pressBeside]) {
    await page.getByRole('button', { name: 'Open' }).click()
    await close()
    // The sheet must be gone before the next round, which clicks the button behind it again.
    await expect.poll(sheets).toBe(0)
  }
})

it('a sheet keeps showing its last content while it closes', async () => {
  const review = (isOpen: boolean, text: string) => (
    <MobileSheet isOpen={isOpen} onClose={() => {}} label="Your review">
      <p>{text}</p>
    </MobileSheet>
  )
  const { rerender } = await render(review(true, 'Bake it longer'))
  const texts: (string | undefined)[] = []
  const changes = new MutationObserver(() => texts.push(document.querySelector('.m-sheet p')?.textContent))
  changes.observe(document.body, { subtree: true, childList: true, characterData: true, attributes: true })
  // Closes the sheet and clears its text in the same render, as happens when a form is sent.
  await rerender(review(false, ''))
  await expect.poll(sheets).toBe(0)
  // An empty string in the set would mean that the cleared text was visible during the animation.
  // The undefined comes from changes after the sheet was removed.
  expect(new Set(texts)).toEqual(new Set(['Bake it longer', undefined]))
})

it('a sheet calls onClose once, after its closing animation', async () => {
  const hadLeft: boolean[] = []
  // Notes true if, at the time of the call, no backdrop is left that isn't marked as closing.
  const noteClose = () =>
    hadLeft.push(document.querySelector('.m-sheet-backdrop:not([data-closing])') === null)
  await render(<MobileSheet label="Options" onClose={noteClose} />)
  // The second Escape arrives while the sheet is already closing, and must not lead to a second
  // call.
  await userEvent.keyboard('{Escape}{Escape}')
  await expect.poll(sheets).toBe(0)
  expect(hadLeft).toEqual([true])
})

it('a sheet stays above the on-screen keyboard, and a press outside first hides only the keyboard', async () => {
  const onClose = vi.fn()
  const viewport = Object.assign(new EventTarget(), { height: 800, offsetTop: 0, pageTop: 0, scale: 1 })
  // Set before rendering, so that the sheet finds the fake viewport from the start.
  vi.stubGlobal('visualViewport', viewport)
  await render(
    <MobileSheet isOpen label="Search" onClose={onClose}>
      <input aria-label="Search" />
    </MobileSheet>,
  )
  // Plays the part of the on-screen keyboard: a height of 500 stands for a keyboard that covers
  // the lower 300 px. The promise resolves once the sheet's bottom edge has reached the new
  // height.
  const resize = (height: number) => {
    viewport.height = height
    viewport.dispatchEvent(new Event('resize'))
    return expect.poll(() => sheet().getBoundingClientRect().bottom).toBe(height)
  }
  // The sheet moves above the keyboard only after a text field in it has had the focus, so this
  // has to come before the resize.
  await page.getByRole('textbox').click()
  await resize(500)
  await pressBeside()
  await expect.element(page.getByRole('textbox')).not.toHaveFocus()
  expect(onClose).not.toHaveBeenCalled()
  // With the keyboard gone, the sheet is no longer lifted, and the next press beside it closes it.
  await resize(800)
  await pressBeside()
  expect(onClose).toHaveBeenCalledOnce()
})

it('marks a sheet as covered while another one is open above it', async () => {
  const { rerender } = await render(<MobileSheet isOpen label="First" onClose={() => {}} />)
  const first = sheet().closest('.m-sheet-backdrop')!
  const both = (isOpen: boolean) => (
    <>
      <MobileSheet isOpen label="First" onClose={() => {}} />
      <MobileSheet isOpen={isOpen} label="Second" onClose={() => {}} />
    </>
  )
  await rerender(both(true))
  // With two sheets open, each of the two marks must be on exactly one backdrop. Both must
  // disappear when the second sheet has closed.
  await expect.poll(() => document.querySelectorAll('.m-sheet-backdrop[data-nested]').length).toBe(1)
  await expect.poll(() => document.querySelectorAll('.m-sheet-backdrop[data-covered]').length).toBe(1)
  await rerender(both(false))
  await expect.poll(() => document.querySelectorAll('[data-nested], [data-covered]').length).toBe(0)
  expect(first).toBeDefined()
})

// The rows sit on both sides of each limit: an expanded sheet collapses at 140 px and closes at
// 141, and a full-screen sheet stays at 120 px and closes at 121. Dragging a full-screen sheet up
// changes nothing, because it can't expand further.
it.each([
  [141, true, false, 'close'],
  [140, true, false, 'collapse'],
  [48, true, false, 'stay'],
  [120, false, true, 'stay'],
  [121, false, true, 'close'],
  [-300, false, true, 'stay'],
] as const)(
  'after a sheet is dragged down by %d px (expanded: %s, full screen: %s), it should %s',
  (delta, wasExpanded, isFull, end) => {
    expect(endOfDrag({ pointerId: 1, startY: 0, lastY: delta, wasExpanded }, isFull)).toBe(end)
  },
)

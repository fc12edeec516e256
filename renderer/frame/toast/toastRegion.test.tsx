/*
 * Runs the toast region in a real browser, where layout, touch input and animations count. Toasts
 * go through the global `toast` into the component library's queue, which outlives a single test,
 * so their keys are recorded, and `afterEach` closes them and waits until they have left the page.
 * Positions are polled, because `keepClearOfControls` measures only every 200 ms.
 */
import { Dropdown } from '@heroui/react/dropdown'
import { afterEach, expect, it, vi } from 'vitest'
import { cdp, page } from 'vitest/browser'
import { render } from 'vitest-browser-react'
import { SuggestionList } from '../../composer/input/SuggestionList.tsx'
import '../../theme/theme.css'
import { Button } from '../controls/Button.tsx'
import { DropdownRoot } from '../controls/menu/DropdownRoot.tsx'
import { Modal } from '../controls/Modal.tsx'
import { MobileSheet } from '../controls/sheet/MobileSheet.tsx'
import { placeOf } from '../testPointer.ts'
import { toast } from './toast.ts'
import { ToastRegion } from './ToastRegion.tsx'

/**
 * A closing toast stays in the page while it animates out, so it isn't counted.
 */
const shown = () => document.querySelectorAll('.xv-toast:not([data-exiting])').length
const keys: string[] = []
const show = (...args: Parameters<typeof toast.danger>) => keys.push(toast.danger(...args))

afterEach(async () => {
  // `splice(0)` empties the list while handing over its keys, so the next test starts without old
  // ones.
  for (const key of keys.splice(0)) toast.close(key)
  await expect.poll(() => document.querySelector('.xv-toast')).toBeNull()
})

it('a toast closes after its action, even if the action throws', async () => {
  const failures: unknown[] = []
  // `ToastView` closes the toast in a `finally` block, which lets the error through to the window.
  // The listener collects it there so that the test can count it.
  const catchFailure = (event: ErrorEvent) => {
    event.preventDefault()
    failures.push(event.error)
  }
  window.addEventListener('error', catchFailure)
  await render(<ToastRegion />)
  const retry = () => {
    throw new Error('Still offline')
  }
  show('Push failed', { actionProps: { children: 'Retry', onPress: retry } })
  await page.getByRole('button', { name: 'Retry' }).click()
  await expect.poll(shown).toBe(0)
  expect(failures).toHaveLength(1)
  window.removeEventListener('error', catchFailure)
})

it('a toast without a separate action can be clicked as a whole', async () => {
  await render(<ToastRegion />)
  const onPress = vi.fn()
  show('The agent waits for you', { onPress })
  await page.getByText('The agent waits for you').click()
  expect(onPress).toHaveBeenCalledOnce()
})

it('a long error toast has a button that copies it', async () => {
  await render(<ToastRegion />)
  const onPress = vi.fn()
  // The text has 372 characters after trimming, so only its label `Push failed` becomes the title.
  // The exact match below would not find the full message.
  show(`Push failed: ${'rejected '.repeat(40)}`, {
    actionProps: { children: 'Kopieren', isCopy: true, onPress },
  })
  await expect.element(page.getByText('Push failed', { exact: true })).toBeVisible()
  await page.getByRole('button', { name: 'Kopieren' }).click()
  expect(onPress).toHaveBeenCalledOnce()
})

/**
 * Sends a touch through the browser's debugging protocol, so it arrives as real input rather than
 * as a scripted event. Without `dx` and `dy` it is a tap.
 */
async function touch(target: Element, dx = 0, dy = 0) {
  // Measuring a toast that still moves could put the touch in the wrong place. A cancelled
  // animation rejects its promise, which counts as finished here.
  await Promise.all(document.getAnimations().map(({ finished }) => finished.catch(() => undefined)))
  // For a `dx` of -90 the offsets are 0, -45, -67.5 and -90, so the swipe has intermediate steps
  // instead of a single jump.
  const places = [0, 0.5, 0.75, 1].map((part) => placeOf(target, dx * part, dy * part))
  const send = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...touchPoints: { x: number; y: number }[]) =>
    cdp().send('Input.dispatchTouchEvent', { type, touchPoints })
  await send('touchStart', places[0]!)
  if (dx || dy) for (const place of places.slice(1)) await send('touchMove', place)
  await send('touchEnd')
}

async function showSettled(...args: Parameters<typeof show>) {
  await render(<ToastRegion />)
  show(...args)
  await expect.poll(() => document.querySelector('.xv-toast:not([data-entering])')).not.toBeNull()
}

// The last number is how often the action runs: the close button must leave it alone.
it.each([
  ['Retry', false, 1],
  ['Copy', true, 1],
  ['Close', false, 0],
])('a toast closes after a touch on its %s button', async (name, isCopy, presses) => {
  const onPress = vi.fn()
  await showSettled('Push failed', { actionProps: { children: isCopy ? 'Copy' : 'Retry', isCopy, onPress } })
  await touch(page.getByRole('button', { name }).element())
  await expect.poll(shown).toBe(0)
  expect(onPress).toHaveBeenCalledTimes(presses)
})

// The numbers are distances in pixels, with negative ones to the left. A swipe that starts on the
// action button must not press it too.
it.each([
  ['to the side', 'Push failed', -90, 0],
  ['down', 'Push failed', 0, 70],
  ['down from its description', 'No network', 0, 66],
  ['from its action', 'Retry', -90, 0],
])('a swipe %s closes a toast without running its action', async (_name, from, dx, dy) => {
  const onPress = vi.fn()
  await showSettled('Push failed', { description: 'No network', actionProps: { children: 'Retry', onPress } })
  await touch(page.getByText(from).element(), dx, dy)
  await expect.poll(shown).toBe(0)
  expect(onPress).not.toHaveBeenCalled()
})

it('a toast ignores short swipes, upward swipes and drags with the mouse', async () => {
  const onPress = vi.fn()
  await showSettled('The agent waits for you', { onPress })
  const title = page.getByText('The agent waits for you').element()
  // A dismissal that has begun but not finished counts as well, so a toast that is on its way out
  // isn't taken for one that stays.
  const isLeaving = () => shown() === 0 || document.querySelector('[data-swipe-dismissing]') !== null
  await touch(title, 50)
  await touch(title, 0, -300)
  for (const [type, clientX] of [
    ['pointerdown', 0],
    ['pointermove', 200],
    ['pointerup', 200],
  ] as const) {
    title.dispatchEvent(
      new PointerEvent(type, { pointerType: 'mouse', isPrimary: true, clientX, bubbles: true }),
    )
  }
  expect(isLeaving()).toBe(false)
  expect(onPress).not.toHaveBeenCalled()
})

it('toasts stay above the composer, even when it grows', async () => {
  await render(
    <form data-keep-clear-of-toasts style={{ position: 'fixed', inset: 'auto 0 0', height: 90 }} />,
  )
  const composer = document.querySelector('form')!
  await showSettled('Push failed')
  const gap = () =>
    composer.getBoundingClientRect().top - document.querySelector('.xv-toast')!.getBoundingClientRect().bottom
  // `freeBottom` puts the toast's lower edge 8 pixels above the upper edge of the control.
  await expect.poll(gap).toBe(8)
  composer.style.height = '300px'
  await expect.poll(gap).toBe(8)
  // Simulate a page that covers the composer, such as the settings.
  composer.parentElement!.setAttribute('data-covered', 'true')
  // Controls behind a cover no longer count, so the toast returns to its corner and overlaps the
  // composer, which makes the gap negative.
  await expect.poll(gap).toBeLessThan(0)
  composer.parentElement!.removeAttribute('data-covered')
  await expect.poll(gap).toBe(8)
  // Simulate a dialog in front of the composer.
  composer.parentElement!.inert = true
  await expect.poll(gap).toBeLessThan(0)
})

const sheet = (
  <MobileSheet isOpen label="Model" onClose={() => {}}>
    Steady
  </MobileSheet>
)
const dialog = (
  <Modal isOpen title="Theme" onOpenChange={() => {}} footer="Save">
    <div className="h-screen" />
  </Modal>
)

const mentions = (
  <div style={{ position: 'fixed', inset: 'auto 0 0' }}>
    <SuggestionList
      id="mentions"
      label="Mentions"
      rows={[{ key: 'a', section: 'Files', content: 'cart.ts' }]}
      activeIndex={0}
      onSelect={() => {}}
      onActiveIndexChange={() => {}}
    />
  </div>
)

it.each([
  ["a phone's sheet", sheet],
  ["the composer's suggestions", mentions],
  ['the buttons of a dialog', dialog],
])('toasts stay above %s', async (_name, surface) => {
  await page.viewport(390, 844)
  await render(surface)
  await showSettled('Push failed')
  const edge = () => document.querySelector('[data-keep-clear-of-toasts]')!.getBoundingClientRect().top
  const gap = () => edge() - document.querySelector('.xv-toast')!.getBoundingClientRect().bottom
  // Layout can yield fractions of a pixel, so an exact comparison might fail.
  await expect.poll(gap).toBeCloseTo(8)
})

it("toasts don't cover an open menu, and stay above the controls behind it", async () => {
  const menu = (
    <form
      data-keep-clear-of-toasts
      className="fixed inset-x-0 bottom-0 flex items-end justify-end"
      style={{ height: 90 }}
    >
      <DropdownRoot>
        <Button>More</Button>
        <Dropdown.Popover placement="top end">
          <Dropdown.Menu>
            <Dropdown.Item id="commit">Commit</Dropdown.Item>
          </Dropdown.Menu>
        </Dropdown.Popover>
      </DropdownRoot>
    </form>
  )
  await render(menu)
  await showSettled('Push failed')
  const bottom = () => document.querySelector('.xv-toast')!.getBoundingClientRect().bottom
  const top = (selector: string) => document.querySelector(selector)!.getBoundingClientRect().top
  await expect.poll(bottom).toBeCloseTo(top('form') - 8)
  await page.getByRole('button', { name: 'More' }).click()
  // The popover is an obstacle of its own, and the form's box stays in the list from before the
  // menu opened.
  await expect.poll(() => top('[role=menu]') - bottom()).toBeGreaterThan(0)
  await page.getByRole('menuitem', { name: 'Commit' }).click()
  await expect.poll(() => document.querySelector('[role=menu]')).toBeNull()
  await expect.poll(bottom).toBeCloseTo(top('form') - 8)
})

it('stops measuring the page once the last toast has closed', async () => {
  await showSettled('Push failed')
  const look = vi.spyOn(document.querySelector('.xv-toast-region')!, 'getBoundingClientRect')
  // A second call shows that the timer is running, beyond the first placement.
  await expect.poll(() => look.mock.calls.length).toBeGreaterThan(1)
  toast.close(keys.pop()!)
  // The region leaves the page with its last toast, so its ref becomes null and the effect's
  // cleanup stops the timer.
  await expect.poll(() => document.querySelector('.xv-toast-region')).toBeNull()
  look.mockClear()
  // Longer than two intervals of 200 ms, so a timer still running would be noticed.
  await new Promise((done) => setTimeout(done, 500))
  expect(look).not.toHaveBeenCalled()
})

it('a toast without a type has the default look, and its action keeps its own CSS class', async () => {
  await render(<ToastRegion />)
  // `show` only makes danger toasts, so this key is recorded by hand. Without the timeout of 0,
  // the toast would close after 4 seconds.
  keys.push(toast('Moved', { timeout: 0, actionProps: { children: 'Undo', className: 'wide' } }))
  await expect.element(page.getByRole('button', { name: 'Undo' })).toHaveClass('xv-toast__action', 'wide')
  expect(document.querySelector('.xv-toast')).toHaveClass('toast--default')
})

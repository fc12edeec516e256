/*
 * Tests how the composer takes the focus around an on-screen keyboard, with fake timers and a
 * simulated keyboard height. Each test calls `openComposer`, which builds a small DOM with an
 * editor and a button, and collects the reported state in `seen`. The tests then move the focus,
 * the keyboard and the clock step by step, and check both who has the focus and what was reported.
 * The order of these steps matters, since most cases differ only in what happens before a delay
 * has run out.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { isKeyboardPrimer } from '../../../shell/phone/keyboardFocusShared.ts'
import { SoftKeyboardFocus, type SoftKeyboardState } from './SoftKeyboardFocus.ts'

/**
 * Set by `openComposer`, so a test has to call that before it ends for the cleanup to match it.
 */
let close: () => void
afterEach(() => close())

function openComposer({ isAndroid = false } = {}) {
  // Comes before the constructor, so that any timer set from then on is a fake one.
  vi.useFakeTimers()
  const root = document.body.appendChild(document.createElement('div'))
  root.innerHTML =
    '<div data-composer-input-anchor><div contenteditable="true">Text</div></div><button>Model</button>'
  // Merges all reported states, so a field keeps its last reported value. `dismissals` is counted
  // separately by the callback below.
  const seen: Partial<SoftKeyboardState> & { dismissals: number } = { dismissals: 0 }
  const focus = new SoftKeyboardFocus(root, {
    isAndroid,
    isCoarse: () => true,
    // Applies changes synchronously, so a test can check the result right after a call.
    flush: (change) => change(),
    onChange: (state) => Object.assign(seen, state),
    onExpand: () => undefined,
    onProbeStart: () => undefined,
    onGuardedFocusEnd: () => undefined,
    onKeyboardDismiss: () => (seen.dismissals += 1),
  })
  // Pending timers are run while the fake clock is still installed, so that none is left for the
  // next test.
  close = () => {
    focus.dispose()
    root.remove()
    vi.runOnlyPendingTimers()
    vi.useRealTimers()
  }
  return {
    focus,
    seen,
    keyboardAt: (height: number) => focus.setGeometry({ liftOffset: height, visibilityOffset: height }),
    // Returns `'editor'` for anything focused inside `root`, including the button, and false for
    // anything outside that isn't the primer.
    focused: () =>
      isKeyboardPrimer(document.activeElement) ? 'primer' : root.contains(document.activeElement) && 'editor',
  }
}

it('focuses the editor only once the on-screen keyboard has stopped rising', () => {
  const { focus, seen, keyboardAt, focused } = openComposer()
  focus.focusComposer('touch')
  // Each new height restarts the wait. The primer still has the focus 60 ms after the last change,
  // and the editor has it after 140 ms (60 + 80).
  for (const height of [60, 200, 300]) {
    keyboardAt(height)
    vi.advanceTimersByTime(60)
    expect([focused(), seen.measuringKeyboard]).toEqual(['primer', true])
  }
  vi.advanceTimersByTime(80)
  expect([focused(), seen.liftOffset]).toEqual(['editor', 300])

  keyboardAt(0)
  expect(seen).toMatchObject({ dismissals: 1, inputFocused: false, liftOffset: 0 })
  // The second time, the composer is lifted by the earlier 300 at once, before the keyboard
  // reports any height.
  focus.focusComposer('touch')
  expect([focused(), seen.liftOffset]).toEqual(['primer', 300])
})

it('focuses the editor after a while if no on-screen keyboard opens', () => {
  const { focus, seen, focused } = openComposer()
  focus.focusComposer('touch')
  vi.advanceTimersByTime(760)
  expect([focused(), seen.liftOffset]).toEqual(['editor', 0])
  // After one attempt without a keyboard, the next one skips the wait and focuses the editor
  // directly.
  focus.dismissKeyboard()
  focus.focusComposer('touch')
  expect([focused(), seen.liftOffset]).toEqual(['editor', 0])
})

it('focuses the editor at once on Android, and again if the browser removes the focus right after', () => {
  const { focus, focused } = openComposer({ isAndroid: true })
  focus.focusComposer('touch')
  expect(focused()).toBe('editor')
  ;(document.activeElement as HTMLElement).blur()
  vi.advanceTimersByTime(40)
  expect(focused()).toBe('editor')
})

it('inserts text that is typed while the composer waits for the on-screen keyboard', () => {
  const { focus } = openComposer()
  focus.focusComposer('touch')
  // The primer has the focus at this point, so the text has to be carried over to the editor. The
  // final full stop is typed into the editor itself, and also shows that the caret ends up behind
  // the moved text.
  document.execCommand('insertText', false, ' and more')
  vi.advanceTimersByTime(760)
  document.execCommand('insertText', false, '.')
  expect(document.activeElement?.textContent).toBe('Text and more.')
})

it('ignores on-screen keyboards that open for other fields', () => {
  const { focus, seen, keyboardAt } = openComposer({ isAndroid: true })
  // A keyboard that opens and closes before the composer has the focus belongs to a menu, and is ignored.
  for (const height of [300, 0]) keyboardAt(height)
  expect(seen.dismissals).toBe(0)

  focus.focusComposer('touch')
  keyboardAt(300)
  vi.advanceTimersByTime(600)
  // The lift stays at 300 right after the focus has moved to the button, and drops to 0 within 40
  // ms. The keyboard movements that follow no longer count as dismissals.
  document.querySelector('button')!.focus()
  expect(seen.liftOffset).toBe(300)
  vi.advanceTimersByTime(40)
  expect(seen.liftOffset).toBe(0)
  for (const height of [0, 300, 0]) keyboardAt(height)
  expect(seen.dismissals).toBe(0)

  focus.focusComposer('touch')
  keyboardAt(300)
  keyboardAt(0)
  expect(seen.dismissals).toBe(1)
})

it('keeps the composer in place until a tapped control has received its click, then moves it down', () => {
  const { focus, seen, keyboardAt } = openComposer()
  // The composer has no focus yet, but this height is remembered: it is the 300 that is expected
  // below, although no keyboard opens after `focusComposer`.
  for (const height of [300, 0]) keyboardAt(height)
  focus.focusComposer('touch')
  document.querySelector('button')!.focus()
  expect(seen).toMatchObject({ measuringKeyboard: true, liftOffset: 300 })
  vi.advanceTimersByTime(40)
  expect(seen).toMatchObject({ measuringKeyboard: false, liftOffset: 0 })
})

it('a control that is tapped while the keyboard opens gets the click and keeps the focus', () => {
  const { focus, keyboardAt, seen } = openComposer()
  const editor = document.querySelector('[contenteditable]')!
  const model = document.querySelector('button')!
  const clicked = vi.fn()
  model.onclick = clicked
  // The events must bubble to reach listeners further up, and be cancelable for `preventDefault`
  // to have an effect.
  const touch = { bubbles: true, cancelable: true, pointerType: 'touch' }

  editor.dispatchEvent(new PointerEvent('pointerdown', touch))
  keyboardAt(300)
  // This press on the button itself is what lets its click through. The last part of the test
  // leaves it out, with the same 90 ms delay, and there the click is cancelled.
  model.dispatchEvent(new PointerEvent('pointerdown', touch))
  vi.advanceTimersByTime(90)
  model.focus()
  model.click()
  expect(clicked).toHaveBeenCalledOnce()
  // Leaves time for a delayed focus change, to show that the editor doesn't take the focus back
  // from the button.
  vi.advanceTimersByTime(40)
  expect(document.activeElement).toBe(model)

  // Touch the model control once more. This time, its menu is still loading when the keyboard closes.
  focus.dismissKeyboard()
  editor.dispatchEvent(new PointerEvent('pointerdown', touch))
  keyboardAt(300)
  model.dispatchEvent(new PointerEvent('pointerdown', touch))
  model.focus()
  keyboardAt(0)
  expect(seen.dismissals).toBe(0)

  // The click that follows the touch on the editor would hit the button, which has moved under the finger, so
  // it is cancelled.
  focus.dismissKeyboard()
  editor.dispatchEvent(new PointerEvent('pointerdown', touch))
  keyboardAt(300)
  vi.advanceTimersByTime(90)
  model.click()
  // The mock counts over the whole test, so one call means that only the first click arrived.
  expect(clicked).toHaveBeenCalledOnce()
})

import { readStoredNumber, writeStoredNumber } from '../../contracts/settings/storedValues.ts'
import { detectClientPlatform } from '../../runtime/values/platform.ts'

/*
 * A phone opens its keyboard only for an input that takes the focus during a tap, and scrolls to that input. So a hidden
 * one at the top takes it, and hands it on once the real one has been lifted above where the keyboard will be.
 */

const PRIMER = 'data-composer-keyboard-primer'
const HIDDEN = 'position:fixed;top:0;left:0;width:1px;height:1px;opacity:0;pointer-events:none'

let keyboardHeight: number | undefined

const heightKey = () =>
  `quorvane-mobile-keyboard-height${detectClientPlatform() === 'android' ? ':android' : ''}`

/** Pixels; 0 until a keyboard has been seen. */
export function recallKeyboardHeight(): number {
  return (keyboardHeight ??= Math.max(0, readStoredNumber(heightKey(), 0)))
}

export function rememberKeyboardHeight(pixels: number): void {
  const rounded = Math.round(pixels)
  if (rounded <= 0 || rounded === recallKeyboardHeight()) return
  keyboardHeight = rounded
  writeStoredNumber(heightKey(), rounded)
}

/** The room to keep under the composer. */
export function composerKeyboardOffset(keyboard: {
  focused: boolean
  probing: boolean
  coldProbeLift: number
  keyboardOffset: number
  recalledHeight: number
}): number {
  if (!keyboard.focused) return 0
  if (keyboard.probing) return keyboard.coldProbeLift
  return keyboard.keyboardOffset > 0 ? keyboard.keyboardOffset : keyboard.recalledHeight
}

/** iOS zooms in on an input whose text is smaller than 16 px. */
export const ensureKeyboardPrimer = (root: Element): HTMLElement =>
  ensureHidden(root, 'input', PRIMER, 'padding:0;border:0;font-size:16px')

export function isKeyboardPrimer(element: unknown): boolean {
  return element instanceof Element && element.hasAttribute(PRIMER)
}

export function isPrimerBlurLeavingComposer(
  { target, relatedTarget }: Pick<FocusEvent, 'target' | 'relatedTarget'>,
  isInComposer: (element: Element) => boolean,
): boolean {
  return isKeyboardPrimer(target) && !(relatedTarget instanceof Element && isInComposer(relatedTarget))
}

export function primeKeyboard(root: Element): void {
  focusWithoutScroll(ensureKeyboardPrimer(root))
}

/** What was typed before the focus moved on, as with real keys. */
export function takePrimedText({ ownerDocument }: Element): string {
  const primer = ownerDocument.querySelector<HTMLInputElement>(`input[${PRIMER}]`)
  const text = primer?.value ?? ''
  if (primer) primer.value = ''
  return text
}

export function focusWithoutScroll(element: HTMLElement | null | undefined): void {
  element?.focus({ preventScroll: true })
}

export const nextFrame = (callback: () => void): void => void requestAnimationFrame(() => callback())
export const afterTwoFrames = (callback: () => void): void => nextFrame(() => nextFrame(callback))

function ensureHidden({ ownerDocument }: Element, tag: string, mark: string, style: string): HTMLElement {
  const known = ownerDocument.querySelector<HTMLElement>(`[${mark}]`)
  if (known) return known
  const element = ownerDocument.createElement(tag)
  element.setAttribute(mark, '')
  element.setAttribute('aria-hidden', 'true')
  element.tabIndex = -1
  element.style.cssText = `${HIDDEN};${style}`
  return ownerDocument.body.appendChild(element)
}

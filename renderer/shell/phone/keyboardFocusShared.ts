import { readStoredNumber, writeStoredNumber } from '../../contracts/settings/storedValues.ts'
import { detectClientPlatform } from '../../runtime/values/platform.ts'

/*
 * Phones open the keyboard only if an input takes the focus during a tap, and then scroll to that input. So a
 * hidden input at the top takes the focus first. It passes the focus on once the real input was moved above
 * the keyboard.
 */

const PRIMER = 'data-composer-keyboard-primer'
const HIDDEN = 'position:fixed;top:0;left:0;width:1px;height:1px;opacity:0;pointer-events:none'

let keyboardHeight: number | undefined

const heightKey = () =>
  `quorvane-mobile-keyboard-height${detectClientPlatform() === 'android' ? ':android' : ''}`

/** Returns the height of the on-screen keyboard in pixels, or 0 if it has never been open on this device. */
export function recallKeyboardHeight(): number {
  return (keyboardHeight ??= Math.max(0, readStoredNumber(heightKey(), 0)))
}

export function rememberKeyboardHeight(pixels: number): void {
  const rounded = Math.round(pixels)
  if (rounded <= 0 || rounded === recallKeyboardHeight()) return
  keyboardHeight = rounded
  writeStoredNumber(heightKey(), rounded)
}

/** Returns the space to keep free below the composer for the on-screen keyboard. */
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

/**
 * Returns the hidden input that makes a phone open its keyboard. Its text has 16 px, because iOS zooms in on
 * inputs with smaller text.
 */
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

/**
 * Returns what the user has typed into the hidden input that opens the keyboard, before the real input got
 * the focus. This happens with hardware keyboards.
 */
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

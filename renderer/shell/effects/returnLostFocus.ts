import {
  focusComposerInSight,
  isComposerInSight,
  promptInSight,
  promptOverBar,
} from '../../composer/controls/focusPrompt.ts'
import { DIALOG } from '../../frame/controls/keepFocusInDialogs.ts'
import { focusAtCaret } from '../../frame/util/focusAtCaret.ts'
import { isCoveredByKeyboard } from '../../runtime/values/hardwareKeyboard.ts'
import { useAppStore } from '../../state/app/store.ts'
import { paneComposerKey } from '../../state/drafts/draftPaneId.ts'
import { selectFocusedPaneId } from '../../state/selectors/panes.ts'
import { isInTerminal } from '../commands/focusTargets.ts'
import { isKeyboardPrimer } from '../phone/keyboardFocusShared.ts'
import { isTextField } from '../phone/useKeyboardOffset.ts'
import { focusOpenComposer } from '../overlays/focusOpenComposer.ts'

/**
 * How long to wait before returning lost focus. Menus and dialogs return it themselves in that time, and new
 * content may take it.
 */
const SETTLING_MS = 150
/**
 * How often to check a disabled button that had the focus. It gets the focus back when it is enabled, but it
 * may also be removed. No event reports either.
 */
const BUSY_MS = 500
const BUSY_CHECKS = 20
const REMEMBERED = 50
/** A thread's message field. Side chats don't count, because they come and go beside the open thread. */
const THREAD_MESSAGE = '[data-composer-input-anchor]:not([data-side-chat-surface] *)'
const PANEL = '[data-quorvane-panel]'
const SIDEBAR = '.quorvane-sidebar-aside'
/**
 * Matches a field such as a commit message or a comment. After sending its text, the user goes on typing in
 * the thread's message field. Password fields are excluded, because the focus must never move from one to a
 * message.
 */
const NOTE = '[data-writes-on]:not([type=password])'

let isUntouched = false
/** The elements that had the focus, the latest last. */
let trail: HTMLElement[] = []
/**
 * The fields for notes, such as a commit message, that contained text after the user's last input in them. If
 * such a field is empty now, its text was sent, and the user has finished with it. Any other empty field is
 * still to be filled in.
 */
const written = new WeakSet<Element>()

/** Whether the user has pressed nothing since the page was loaded. */
export const isPageUntouched = (): boolean => isUntouched

/**
 * Returns the last focused field or editor that is visible. If the user has moved on to another pane, returns
 * that pane's message field. Returns undefined if the result would be a message field that something covers.
 * After a press on a button (`pressed`), fields that the user has finished with are skipped.
 */
export function lastFieldInSight(pressed?: Element): HTMLElement | undefined {
  const isField = (element: HTMLElement) => isTextField(element) || element.role === 'textbox'
  // A press on a button in the main area means that the user has finished with a terminal, and continues in
  // the message field. A press in the sidebar doesn't, so the terminal may get the focus back.
  const isInSidebar = Boolean(pressed?.closest(SIDEBAR))
  const isOver = (element: HTMLElement) =>
    pressed !== undefined &&
    isLeft(element, pressed.closest(PANEL)) &&
    !(isInSidebar && isInTerminal(element))
  const field = trail.findLast((element) => isField(element) && isShown(element) && !isOver(element))
  const composer = field?.closest('[data-quorvane-composer]')
  const pane = field?.closest<HTMLElement>('[data-pane-id]')
  const openId = selectFocusedPaneId(useAppStore.getState())
  if (pane && openId !== null && pane.dataset.paneId !== openId)
    return promptInSight(paneComposerKey(openId)) ?? undefined
  return composer && !isComposerInSight(composer) ? undefined : field
}

/**
 * Returns lost focus to where it was before, or else to the open composer. The focused element may disappear:
 * a panel that is closed by a key, a form that was sent, a deleted row. What the user types next would be
 * lost. Returns a function that stops this.
 */
export function returnLostFocus(): () => void {
  trail = []
  let isByFinger = false
  let isByMouse = false
  /** The panel of the element that was pressed last by mouse. The element itself may have been removed. */
  let panel: HTMLElement | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  isUntouched = true

  function follow({ target }: FocusEvent) {
    if (!(target instanceof HTMLElement) || isKeyboardPrimer(target)) return
    // Remember what had the focus before a dialog, even if it has disappeared meanwhile.
    const isInDialog = target.closest(DIALOG) !== null
    const others = trail.filter((other) => other !== target && (isInDialog || other.isConnected))
    trail = [...others, target].slice(-REMEMBERED)
    panel = isByMouse ? target.closest<HTMLElement>(PANEL) : null
  }
  function noteText({ target }: Event) {
    if (!(target instanceof HTMLElement) || !target.matches(NOTE)) return
    if (textOf(target).trim()) written.add(target)
    else written.delete(target)
  }
  function returnFocus(checks = BUSY_CHECKS) {
    const last = trail.at(-1)
    const isAwaited = useAppStore.getState().pendingComposerFocusThreadId !== null
    // Don't focus a field after a touch, because that would open the on-screen keyboard.
    if (!last || !isOnPage() || isByFinger || isAwaited) return
    if (isShown(last)) {
      if (!last.matches(':disabled')) return // The user has pressed beside it.
      if (checks > 0) return void (timer = setTimeout(returnFocus, BUSY_MS, checks - 1))
    }
    // The user may have opened another thread, for example from a search, or a first message may have created
    // one and then asked a question. Focus that thread's message field, and not the row that was pressed last,
    // where Enter would leave the thread again.
    const beforeDialogs = trail.findLast((element) => !element.closest(DIALOG))
    if (beforeDialogs?.closest(THREAD_MESSAGE) && (focusOpenMessage() || takesFocusItself())) return
    const hasActed = panel && isShown(panel)
    for (const element of trail.toReversed()) {
      // If the user has finished with this field, for example by committing, focus the thread's message field
      // instead.
      if (hasActed && isShown(element) && isLeft(element, panel)) {
        if (focusOpenMessage()) return
        continue
      }
      // Prefers the message field to a button in its bar, which the next space would press.
      focusAtCaret(promptOverBar(element) ?? element)
      if (!isOnPage()) return
    }
    focusOpenComposer()
  }
  function waitForOthers() {
    clearTimeout(timer)
    timer = setTimeout(returnFocus, SETTLING_MS)
  }
  const notePress = (byFinger: boolean, byMouse: boolean) => {
    isByFinger = byFinger
    isByMouse = byMouse
    isUntouched = false
  }
  const notePointer = ({ pointerType }: PointerEvent) =>
    notePress(pointerType === 'touch', pointerType !== 'touch')
  const noteKey = () => notePress(isCoveredByKeyboard(), false)

  document.addEventListener('focusin', follow)
  document.addEventListener('focusin', noteText)
  document.addEventListener('input', noteText)
  document.addEventListener('focusout', waitForOthers)
  window.addEventListener('focus', waitForOthers)
  window.addEventListener('pointerdown', notePointer, true)
  window.addEventListener('keydown', noteKey, true)
  return () => {
    clearTimeout(timer)
    document.removeEventListener('focusin', follow)
    document.removeEventListener('focusin', noteText)
    document.removeEventListener('input', noteText)
    document.removeEventListener('focusout', waitForOthers)
    window.removeEventListener('focus', waitForOthers)
    window.removeEventListener('pointerdown', notePointer, true)
    window.removeEventListener('keydown', noteKey, true)
  }
}

/**
 * Whether the user has finished with a field, given the panel in which they pressed a button. A note that was
 * sent is empty or read-only. A terminal in another panel counts as finished, because it would run text that
 * is meant for the agent. A thread's own terminal is in the main area, outside all panels, and doesn't count
 * as finished.
 */
function isLeft(field: HTMLElement, panel: Element | null): boolean {
  if (field.matches(NOTE))
    return !field.matches(':read-write') || (written.has(field) && !textOf(field).trim())
  const own = field.closest(PANEL)
  return own !== null && own !== panel && isInTerminal(field)
}

export const textOf = (field: HTMLElement): string =>
  field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement
    ? field.value
    : (field.textContent ?? '')

/** An experiment's comparison replaces the message field, and takes the focus itself once it has rendered. */
const takesFocusItself = () => useAppStore.getState().view.kind === 'experiment'

function focusOpenMessage(): boolean {
  const openId = selectFocusedPaneId(useAppStore.getState())
  return openId !== null && focusComposerInSight(paneComposerKey(openId))
}

const isOnPage = () => document.activeElement === document.body && document.hasFocus()

const isShown = (element: HTMLElement) =>
  element.isConnected && element.checkVisibility({ visibilityProperty: true }) && !element.closest('[inert]')

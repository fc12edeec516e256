import {
  focusComposerInSight,
  isComposerInSight,
  promptInSight,
  promptOverBar,
} from '../../composer/controls/focusPrompt.ts'
import { focusAtCaret } from '../../frame/util/focusAtCaret.ts'
import { isCoveredByKeyboard } from '../../runtime/values/hardwareKeyboard.ts'
import { useAppStore } from '../../state/app/store.ts'
import { paneComposerKey } from '../../state/drafts/draftPaneId.ts'
import { selectFocusedPaneId } from '../../state/selectors/panes.ts'
import { isInTerminal } from '../commands/focusTargets.ts'
import { isKeyboardPrimer } from '../phone/keyboardFocusShared.ts'
import { isTextField } from '../phone/useKeyboardOffset.ts'
import { focusOpenComposer } from '../overlays/focusOpenComposer.ts'

/** Menus and dialogs give the focus back by themselves, and whatever opens in their place takes it. */
const SETTLING_MS = 150
/** A disabled button gets the focus back with its use. It may also go then, of which nothing tells. */
const BUSY_MS = 500
const BUSY_CHECKS = 20
const REMEMBERED = 50
/** Side chats come and go beside the open thread. */
const THREAD_MESSAGE = '[data-composer-input-anchor]:not([data-side-chat-surface] *)'
const PANEL = '[data-quorvane-panel]'
const SIDEBAR = '.quorvane-sidebar-aside'
/** A commit's message or a comment. What is secret is never continued elsewhere. */
const NOTE = '[data-writes-on]:not([type=password])'

let isUntouched = false
/** What had the focus. The last one is the newest. */
let trail: HTMLElement[] = []
/** Notes in which the user has left a text. Such a one that is empty was sent, any other is yet to be written. */
const written = new WeakSet<Element>()

/** Whether the user has pressed nothing since the page was loaded. */
export const isPageUntouched = (): boolean => isUntouched

/**
 * The field or editor in sight that was the last to have the keys, or the message of the pane to which the user has gone from
 * there. None if something lies over that. For who has pressed a button it is no field that they are through with.
 */
export function lastFieldInSight(pressed?: Element): HTMLElement | undefined {
  const isField = (element: HTMLElement) => isTextField(element) || element.role === 'textbox'
  // The sidebar's own buttons lead nowhere else. Those of the main area are about what is written there.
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
 * What has the focus may go with it: a panel that a key closes, a form that was sent, a row that was deleted. What is typed
 * next would go nowhere. So the focus goes back to where it was before, or else to the open composer. Answers the function
 * that ends this.
 */
export function returnLostFocus(): () => void {
  trail = []
  let isByFinger = false
  let isByMouse = false
  /** Where the newest one was pressed, which may be gone by now. */
  let panel: HTMLElement | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  isUntouched = true

  function follow({ target }: FocusEvent) {
    if (!(target instanceof HTMLElement) || isKeyboardPrimer(target)) return
    trail = [...trail.filter((other) => other !== target && other.isConnected), target].slice(-REMEMBERED)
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
    // On a touch screen a field would bring up the keyboard.
    if (!last || !isOnPage() || isByFinger || isAwaited) return
    if (isShown(last)) {
      if (!last.matches(':disabled')) return // The user has pressed beside it.
      if (checks > 0) return void (timer = setTimeout(returnFocus, BUSY_MS, checks - 1))
    }
    // A search has opened another thread in place of this one: Enter on the row that was pressed last would leave it again.
    if (last.closest(THREAD_MESSAGE) && (focusOpenMessage() || takesFocusItself())) return
    const hasActed = panel && isShown(panel)
    for (const element of trail.toReversed()) {
      // Who has just committed goes on with the thread.
      if (hasActed && isShown(element) && isLeft(element, panel)) {
        if (focusOpenMessage()) return
        continue
      }
      // The next blank would press a button of a composer's bar.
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
 * Whether somebody who has pressed a button in the panel, or in none, is through with a field. A note that was sent is empty, or
 * can't be changed. A shell elsewhere would run what is meant for the agent. What is in no panel is in the main area, such as
 * the terminal of a thread.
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

/** The comparison that an experiment has opened in place of its prompt, once that is drawn. */
const takesFocusItself = () => useAppStore.getState().view.kind === 'experiment'

function focusOpenMessage(): boolean {
  const openId = selectFocusedPaneId(useAppStore.getState())
  return openId !== null && focusComposerInSight(paneComposerKey(openId))
}

const isOnPage = () => document.activeElement === document.body && document.hasFocus()

const isShown = (element: HTMLElement) =>
  element.isConnected && element.checkVisibility({ visibilityProperty: true }) && !element.closest('[inert]')

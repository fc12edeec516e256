/*
 * Reads from the page what the text menu can act on, starting at the clicked element and searching
 * its ancestors with `closest`. If there is a usable field, only the field and a link around it
 * are returned. Otherwise the result can hold the page's selection, a quote for a thread and the
 * element that "Select all" covers. Ranges are cloned because the live selection changes later,
 * but elements are kept as references, so their content may have changed by the time an action
 * runs.
 */
import { readBridge } from '../../runtime/bridge.ts'
import { hasClientCapability, isBrowserHost } from '../../runtime/clientRuntime.ts'
import { getThread } from '../../state/selectors/records.ts'
import { canOpenSideChat } from '../../thread-pane/side-chat/openSideChat.ts'
import { selectionAsWritten } from '../util/copyAsWritten.ts'

/**
 * What was under the pointer when the menu opened. Must be read at once, because the menu takes the focus,
 * and the selection is lost with it.
 */
export interface TextMenuTargets {
  editable?: EditableTarget
  /**
   * `url` is the resolved address. The two flags tell whether the entries for opening it are
   * offered.
   */
  link?: { url: string; appBrowser: boolean; systemBrowser: boolean }
  threadQuote?: { threadId: string; text: string; hasSideChat: boolean }
  pageSelection?: { text: string; range: Range }
  selectAllRoot?: HTMLElement
}

export type EditableTarget = {
  /** Empty for a password, so that it is never copied. */
  selectedText: string
  readOnly: boolean
  hasText: boolean
} & (
  | {
      kind: 'input'
      element: HTMLInputElement | HTMLTextAreaElement
      /**
       * Offsets into the field's value. Both are 0 for fields that report no selection, such as
       * number fields.
       */
      start: number
      end: number
      direction: 'forward' | 'backward' | 'none'
    }
  | { kind: 'contenteditable'; element: HTMLElement; range: Range | undefined }
)

/** Matches the elements that have their own context menu, such as editors, terminals and embedded pages. */
const FOREIGN_SURFACES = '[data-own-context-menu], .monaco-editor, .cm-editor, .xterm, [data-tab-id] canvas'
const EDITABLES = 'textarea, input, [contenteditable="true"], [contenteditable="plaintext-only"]'
const TEXT_INPUT_TYPES = ['textarea', 'text', 'search', 'url', 'tel', 'password', 'email', 'number']
const CONTROL_ROLES = ['button', 'tab', 'menuitem', 'option', 'switch', 'checkbox', 'radio']
const CONTROLS = `button, ${CONTROL_ROLES.map((role) => `[role="${role}"]`).join(', ')}`
const TEXT_BLOCKS = 'pre, code, p, li, td, th, blockquote, h1, h2, h3, h4, h5, h6, [data-chat-virtual-row]'
const WHOLE_WINDOW = 'html, body, #root, .quorvane-shell'

/** Returns undefined where the menu for text doesn't open. */
export function readTextMenuTargets(target: HTMLElement): TextMenuTargets | undefined {
  // Comes first, because such surfaces may contain a textarea or links that would otherwise open
  // this menu.
  if (target.closest(FOREIGN_SURFACES)) return undefined
  const selection = readSelection()
  const link = readLink(target)
  const editable = readEditable(target, selection)
  if (editable) return { editable, link }
  // A button or tab gets no menu of its own, but a link inside it or selected text on the page
  // still does.
  if (!link && !selection && target.closest(CONTROLS)) return undefined
  return {
    link,
    threadQuote: selection && readThreadQuote(target, selection),
    pageSelection: selection && {
      text: selectionAsWritten(selection),
      range: selection.getRangeAt(0).cloneRange(),
    },
    selectAllRoot: readSelectAllRoot(target),
  }
}

/** Returns the nearest HTML element, for example around a text node or an SVG shape. */
export function elementOf(target: EventTarget | null): HTMLElement | undefined {
  if (target instanceof HTMLElement) return target
  // A text node or SVG shape leads to its parent until an HTML element is found. The document has
  // no parent element and gives undefined.
  return target instanceof Node ? elementOf(target.parentElement) : undefined
}

function readSelection(): Selection | undefined {
  const selection = getSelection()
  // A selection can span nodes without containing any text, and then counts as none. One that
  // passes isn't collapsed, so callers can rely on `getRangeAt(0)`.
  return selection && !selection.isCollapsed && selection.toString() !== '' ? selection : undefined
}

function readEditable(target: HTMLElement, selected: Selection | undefined): EditableTarget | undefined {
  const element = target.closest<HTMLElement>(EDITABLES)
  if (!element) return undefined
  if (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement) {
    // A textarea reports `textarea` as its type, which is why that is in the list. A checkbox or a
    // disabled field isn't editable text and is treated like the rest of the page.
    if (element.disabled || !TEXT_INPUT_TYPES.includes(element.type)) return undefined
    const { value, readOnly } = element
    // Number and email fields return null here, so their `selectedText` is empty and Copy stays
    // disabled. In `one two`, a selection from 0 to 4 gives `one` and the space after it.
    const [start, end] = [element.selectionStart ?? 0, element.selectionEnd ?? 0]
    const selectedText = element.type === 'password' ? '' : value.slice(start, end)
    const direction = element.selectionDirection ?? 'none'
    return { kind: 'input', element, start, end, direction, selectedText, readOnly, hasText: value !== '' }
  }
  // Reads the selection again, because `selected` is undefined for a mere caret, and pasting needs
  // the caret's position.
  const caret = getSelection()
  // Without a selection, `anchorNode` is null and `contains` returns false, so `getRangeAt(0)`
  // isn't reached, which would throw.
  const isInside = caret !== null && element.contains(caret.anchorNode)
  return {
    kind: 'contenteditable',
    element,
    range: isInside ? caret.getRangeAt(0).cloneRange() : undefined,
    selectedText: isInside ? (selected?.toString() ?? '') : '',
    readOnly: element.matches('[aria-disabled="true"], [aria-readonly="true"]'),
    hasText: element.textContent.trim() !== '',
  }
}

function readLink(target: HTMLElement): TextMenuTargets['link'] {
  const anchor = target.closest<HTMLAnchorElement>('a[href]')
  const written = anchor?.getAttribute('href')?.trim() ?? ''
  // Tests the address as written, because `anchor.href` is already resolved: in a page served over
  // HTTP, a relative `docs/a.md` would look like a web link there.
  if (!anchor || !/^(?:https?|mailto):/i.test(written) || !URL.canParse(anchor.href)) return undefined
  // A `mailto:` link is never offered to the built-in browser. The system browser is offered only
  // if the bridge has the function for the current kind of host.
  return {
    url: anchor.href,
    appBrowser: /^http/i.test(written) && hasClientCapability('nativeBrowserWebContents'),
    systemBrowser: readBridge()?.[isBrowserHost() ? 'openExternal' : 'openExternalNative'] !== undefined,
  }
}

function readThreadQuote(target: HTMLElement, selection: Selection): TextMenuTargets['threadQuote'] {
  const scope = target.closest<HTMLElement>('[data-thread-id]')
  const threadId = scope?.dataset.threadId
  const text = selectionAsWritten(selection).trim()
  // Both ends of the selection must lie in the clicked thread. A selection that runs from one
  // conversation into another isn't quoted, and neither is one of only spaces.
  if (!threadId || !text || !scope.contains(selection.anchorNode) || !scope.contains(selection.focusNode)) {
    return undefined
  }
  const mode = getThread(threadId)?.presentationMode
  // A thread that isn't found has no mode, and so no side chat.
  const hasSideChat = mode === 'gui' && hasClientCapability('nativeShell') && canOpenSideChat(threadId, mode)
  return { threadId, text, hasSideChat }
}

function readSelectAllRoot(target: HTMLElement): HTMLElement | undefined {
  if (getComputedStyle(target).userSelect === 'none') return undefined
  // Takes the nearest block: a click on `code` inside a list item selects the code, not the whole
  // item.
  const root = target.closest<HTMLElement>(TEXT_BLOCKS) ?? target
  // A click on the empty background would otherwise select the whole window.
  return root.matches(WHOLE_WINDOW) || root.textContent.trim() === '' ? undefined : root
}

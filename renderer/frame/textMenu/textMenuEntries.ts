/*
 * Decides which entries the text menu has for the given targets, and in which order. Link and chat
 * entries are left out if they don't apply, while the four edit entries stay together and are
 * disabled one by one. A group in which nothing is enabled is dropped as a whole.
 */
import type { TextMenuTargets } from './textMenuTargets.ts'

export type TextMenuActionId =
  | 'cut'
  | 'copy'
  | 'paste'
  | 'select-all'
  | 'open-in-app-browser'
  | 'open-in-system-browser'
  | 'copy-link'
  | 'add-to-chat'
  | 'add-to-side-chat'

interface TextMenuAction {
  id: TextMenuActionId
  enabled: boolean
  /** Only a hint: the browser handles these keys. */
  shortcut?: string
}
export type TextMenuEntry = TextMenuAction | 'separator'

/** Returns an empty list if no action is possible. */
export function textMenuEntries(targets: TextMenuTargets): TextMenuEntry[] {
  const { editable, link, threadQuote } = targets
  const linkGroup = offered({
    'open-in-app-browser': link?.appBrowser,
    'open-in-system-browser': link?.systemBrowser,
    'copy-link': link,
  })
  const chatGroup = offered({ 'add-to-chat': threadQuote, 'add-to-side-chat': threadQuote?.hasSideChat })
  const editGroup = editActions(targets)
  const groups = editable ? [editGroup, linkGroup, chatGroup] : [linkGroup, chatGroup, editGroup]
  // Separators are added after the filter, so none stands at the top or next to another. A link
  // without a selection gives the link group, a separator and the edit group.
  return groups
    .filter((group) => group.some(({ enabled }) => enabled))
    .flatMap((group, index): TextMenuEntry[] => (index === 0 ? group : ['separator', ...group]))
}

function editActions({ editable, pageSelection, selectAllRoot }: TextMenuTargets): TextMenuAction[] {
  const isWritable = editable !== undefined && !editable.readOnly
  // In a field, only the field's own selection counts. A password has an empty `selectedText`,
  // which disables both Cut and Copy.
  const canCopy = Boolean(editable ? editable.selectedText : pageSelection)
  return [
    { id: 'cut', shortcut: 'X', enabled: isWritable && canCopy },
    { id: 'copy', shortcut: 'C', enabled: canCopy },
    { id: 'paste', shortcut: 'V', enabled: isWritable },
    { id: 'select-all', shortcut: 'A', enabled: Boolean(editable ? editable.hasText : selectAllRoot) },
  ]
}

/**
 * Keeps the ids whose condition is truthy, in the order in which the caller wrote them.
 */
function offered(conditions: Partial<Record<TextMenuActionId, unknown>>): TextMenuAction[] {
  const ids = Object.keys(conditions) as TextMenuActionId[]
  return ids.filter((id) => conditions[id]).map((id) => ({ id, enabled: true }))
}

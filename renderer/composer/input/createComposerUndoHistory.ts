import type { EditParticipant } from '../types.ts'
import { editorRange, rangeOffsets, type SelectionOffsets, selectOffsets } from './caret.ts'
import { createEditHistory } from './createEditHistory.ts'
import { VOICE_PREVIEW_SELECTOR } from './dom.ts'
import { forgetCaret } from './sheets.ts'

/** A state of the editor. Stores nodes instead of markup, because cloned nodes share their text in memory. */
export type ComposerEditSnapshot = {
  content: DocumentFragment
  selection?: SelectionOffsets
  external?: EditParticipant
}
export type HistoryDirection = 'undo' | 'redo'

/** Matches the elements inside chips whose content React renders. */
export const SLOT_SELECTOR = '[data-plugin-icon], [data-selection-preview]'

const MERGE_KEYS = new Map([
  ['insertText', 'typing'],
  ['deleteContentBackward', 'deleting'],
  ['deleteContentForward', 'deleting'],
])

/** The undo history of the editor. The browser's own history can't handle changes that are made by code. */
export function createComposerUndoHistory(root: HTMLElement, afterApply: () => void) {
  const history = createEditHistory({ initial: takeSnapshot(root), onDiscard: disposeUnreachable })
  /** The content before an edit with several steps. */
  let pending: ComposerEditSnapshot | undefined
  let wasDraggedOut = false

  const amend = (snapshot: ComposerEditSnapshot) =>
    history.replaceCurrent({ ...snapshot, external: history.current().external })

  function takePending(): ComposerEditSnapshot | undefined {
    const before = pending
    pending = undefined
    if (before) amend(before)
    return before
  }

  /**
   * Call this before an edit. It stores the caret's current position in the last undo step, so that undoing
   * the edit restores it.
   */
  function sync(force = false): void {
    if (takePending()) return recordAfter()
    const snapshot = takeSnapshot(root)
    if (force || !snapshotsEqual(snapshot, history.current())) amend(snapshot)
  }

  function recordAfter(mergeKey?: string, external?: EditParticipant): void {
    const snapshot = takeSnapshot(root)
    if (!external && snapshot.content.isEqualNode(history.current().content)) amend(snapshot)
    else history.record({ ...snapshot, external }, mergeKey)
  }

  function writeBack({ content, selection }: ComposerEditSnapshot): void {
    root.replaceChildren(content.cloneNode(true))
    if (selection) selectOffsets(root, selection)
  }

  function apply(direction: HistoryDirection): void {
    if (pending || !takeSnapshot(root).content.isEqualNode(history.current().content)) sync()
    const left = history.current()
    const entry = history[direction]()
    if (!entry) return
    writeBack(entry)
    if (direction === 'undo') left.external?.undo()
    else entry.external?.redo()
    afterApply()
  }

  return {
    apply,
    edit(change: () => void, external?: EditParticipant): void {
      sync()
      change()
      recordAfter(undefined, external)
    },
    beginEdit(): void {
      pending ??= takeSnapshot(root)
    },
    /** Combines all changes since `beginEdit` into one undo step. */
    finishEdit(change: () => void): void {
      if (!takePending()) sync()
      change()
      recordAfter()
    },
    beforeInput(inputType: string): void {
      const completesMove = wasDraggedOut && inputType === 'insertFromDrop'
      wasDraggedOut = inputType === 'deleteByDrag'
      if (!completesMove) sync(wasDraggedOut || inputType === 'insertFromDrop')
    },
    commitInput(inputType: string): void {
      const direction = historyDirectionOf(inputType)
      const isMove = inputType === 'deleteByDrag' || inputType === 'insertFromDrop'
      if (!direction) return recordAfter(isMove ? 'moving' : MERGE_KEYS.get(inputType))
      // The browser has just run its own undo or redo. Revert that, then use this history instead.
      pending = undefined
      writeBack(history.current())
      apply(direction)
    },
    compositionStart: () => sync(),
    compositionEnd: () => recordAfter(),
    reset(): void {
      pending = undefined
      wasDraggedOut = false
      history.reset(takeSnapshot(root))
    },
  }
}

export function historyDirectionOf(inputType: string): HistoryDirection | undefined {
  return inputType === 'historyUndo' ? 'undo' : inputType === 'historyRedo' ? 'redo' : undefined
}

function takeSnapshot(root: HTMLElement): ComposerEditSnapshot {
  const range = editorRange(root)
  return { content: lastingContent(root), selection: range && rangeOffsets(root, range) }
}

function lastingContent(root: HTMLElement): DocumentFragment {
  const copy = new DocumentFragment()
  for (const child of root.childNodes) copy.append(child.cloneNode(true))
  for (const preview of copy.querySelectorAll(VOICE_PREVIEW_SELECTOR)) preview.remove()
  for (const slot of copy.querySelectorAll(SLOT_SELECTOR)) slot.replaceChildren()
  copy.normalize()
  forgetCaret(copy)
  return copy
}

function snapshotsEqual(a: ComposerEditSnapshot, b: ComposerEditSnapshot): boolean {
  return (
    a.selection?.start === b.selection?.start &&
    a.selection?.end === b.selection?.end &&
    a.content.isEqualNode(b.content)
  )
}

function disposeUnreachable(
  { external }: ComposerEditSnapshot,
  remaining: readonly ComposerEditSnapshot[],
): void {
  if (external && !remaining.some((entry) => entry.external === external)) external.dispose?.()
}

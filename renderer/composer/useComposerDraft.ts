import { useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { isSameData } from '../contracts/helpers/isSameData.ts'
import { hasWords } from '../runtime/values/segments.ts'
import {
  type DraftContent,
  emptyDraft,
  isEmptyDraft,
  mergeDraftContent,
} from '../state/drafts/draftContent.ts'
import { useDraftAttachments } from '../state/drafts/useDraftAttachments.ts'
import { drainComposerInputInbox } from './inbox/drainComposerInputInbox.ts'
import { useBrowserAttachInboxDrain } from './inbox/useBrowserAttachInboxStore.ts'
import { useComposerInputInboxStore } from './inbox/useComposerInputInboxStore.ts'
import type { ComposerInputHandle } from './types.ts'

export type ComposerDraft = ReturnType<typeof useComposerDraft>

type Options = {
  /**
   * Identifies the composer for views that send content to it. Two panes with the same draft have the same
   * key.
   */
  composerKey: string
  remoteServerId: string | undefined
  /** Calls the listener with the stored draft, now and after each change. */
  watch: (listener: (stored: DraftContent | undefined) => void) => () => void
  write: (content: DraftContent | undefined) => void
}

/**
 * Syncs a composer with its stored draft in both directions: saves each edit, and shows changes from
 * elsewhere. This is how the text of a failed message returns to whichever composer shows the draft by then.
 */
export function useComposerDraft({ composerKey, remoteServerId, watch, write }: Options) {
  const editor = useRef<ComposerInputHandle>(null)
  const [hasText, setHasText] = useState(false)
  /** The version of the stored draft that this composer last wrote or displayed. */
  const known = useRef<DraftContent>(undefined)
  const isShowing = useRef(false)
  const attachments = useDraftAttachments({
    source: remoteServerId ? { remoteServerId } : undefined,
    onDraftChange: save,
  })

  function read(): DraftContent {
    return {
      segments: editor.current?.serializeSegments() ?? [],
      attachments: attachments.getDraftAttachments(),
    }
  }

  function save(): void {
    if (isShowing.current || !editor.current) return
    const content = read()
    setHasText(hasWords(content.segments))
    const draft = isEmptyDraft(content) ? undefined : content
    // Ignore changes that aren't stored, such as a loaded image. Otherwise, two composers with the same draft
    // would trigger each other forever.
    if (isSameData(draft, known.current)) return
    known.current = draft
    write(draft)
  }

  /** Shows a draft without saving it. */
  function show({ segments, attachments: files }: DraftContent, undoable = false): void {
    isShowing.current = true
    if (segments.length === 0) editor.current?.clear()
    else if (JSON.stringify(segments) !== JSON.stringify(read().segments))
      editor.current?.restoreFromSegments(segments, { undoable })
    attachments.restore(files)
    isShowing.current = false
    setHasText(hasWords(segments))
  }

  function replace(content: DraftContent): void {
    show(content)
    save()
  }

  /** Inserts the content of an earlier message before the current draft, and puts the caret at the end. */
  function recover(content: DraftContent): void {
    show(mergeDraftContent(content, read()), true)
    save()
    editor.current?.placeCaret('end')
  }

  const follow = useEffectEvent((stored: DraftContent | undefined) => {
    if (stored === known.current) return
    known.current = stored
    show(stored ?? emptyDraft)
  })
  const startWatching = useEffectEvent(() => watch((stored) => follow(stored)))
  useLayoutEffect(() => startWatching(), [composerKey])

  useComposerInboxes(composerKey, editor, attachments.addPicked)

  return {
    editor,
    attachments,
    hasContent: hasText || attachments.attachments.length > 0,
    read,
    save,
    replace,
    recover,
    clearView: () => show(emptyDraft),
  }
}

/** Inserts the content that other views have left for this composer. */
export function useComposerInboxes(
  composerKey: string,
  editor: { readonly current: ComposerInputHandle | null },
  onPicked: Parameters<typeof useBrowserAttachInboxDrain>[1],
): void {
  const inbox = useComposerInputInboxStore((state) => state.itemsByComposer[composerKey])
  // Insert content from other views in a layout effect, so that it is there before a requested focus puts the
  // caret at the end.
  useLayoutEffect(() => {
    if (inbox && editor.current) drainComposerInputInbox(editor.current, [composerKey])
  }, [inbox, composerKey, editor])
  useBrowserAttachInboxDrain(composerKey, onPicked)
}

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
  /** Its inboxes go by this. Two panes may show one draft, and then have the same. */
  composerKey: string
  remoteServerId: string | undefined
  /** Tells what is stored, at once and at each change. */
  watch: (listener: (stored: DraftContent | undefined) => void) => () => void
  write: (content: DraftContent | undefined) => void
}

/**
 * Keeps a composer and its stored draft the same: each edit is saved, and what somebody else writes to the draft is
 * shown. That is how a failed send finds its way back, to whichever composer shows the draft by then.
 */
export function useComposerDraft({ composerKey, remoteServerId, watch, write }: Options) {
  const editor = useRef<ComposerInputHandle>(null)
  const [hasText, setHasText] = useState(false)
  /** The stored draft that this composer wrote or showed last. */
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
    // A picture that has loaded changes nothing. If that were written, two composers of one draft would answer each
    // other for ever.
    if (isSameData(draft, known.current)) return
    known.current = draft
    write(draft)
  }

  /** Leaves the stored draft as it is. */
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

  /** Puts a text before what is there, and the caret after both. */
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

/** Takes in what other views have left under a key. */
export function useComposerInboxes(
  composerKey: string,
  editor: { readonly current: ComposerInputHandle | null },
  onPicked: Parameters<typeof useBrowserAttachInboxDrain>[1],
): void {
  const inbox = useComposerInputInboxStore((state) => state.itemsByComposer[composerKey])
  // Before a focus that is asked for with it, which puts the caret at the end.
  useLayoutEffect(() => {
    if (inbox && editor.current) drainComposerInputInbox(editor.current, [composerKey])
  }, [inbox, composerKey, editor])
  useBrowserAttachInboxDrain(composerKey, onPicked)
}

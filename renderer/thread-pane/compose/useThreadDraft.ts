import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { drainComposerInputInbox } from '../../composer/inbox/drainComposerInputInbox.ts'
import { useBrowserAttachInboxDrain } from '../../composer/inbox/useBrowserAttachInboxStore.ts'
import { useComposerInputInboxStore } from '../../composer/inbox/useComposerInputInboxStore.ts'
import type { ComposerInputHandle } from '../../composer/types.ts'
import type { SlashCommandEntry } from '../../contracts/records/agents/capabilities.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import { segmentsToPromptText } from '../../runtime/values/segments.ts'
import { useAppStore } from '../../state/app/store.ts'
import {
  type DraftContent,
  emptyDraft,
  isEmptyDraft,
  mergeDraftContent,
} from '../../state/drafts/draftContent.ts'
import { useDraftAttachments } from '../../state/drafts/useDraftAttachments.ts'
import { buildDraftFromUserContent } from '../../timeline/revert/buildDraftFromUserContent.ts'
import { useDraftRestoreStore } from '../../timeline/revert/useDraftRestoreStore.ts'

export type ThreadDraft = ReturnType<typeof useThreadDraft>

/**
 * Keeps a composer and its thread's stored draft the same: each edit is saved, and what somebody else writes to the
 * draft is shown. That is how a failed send finds its way back, to whichever composer shows the thread by then.
 */
export function useThreadDraft(
  { id: threadId, remoteServerId }: Thread,
  commands: readonly SlashCommandEntry[],
) {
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
    const { saveThreadDraftContent, clearThreadDraftContent } = useAppStore.getState()
    setHasText(segmentsToPromptText(content.segments) !== '')
    known.current = isEmptyDraft(content) ? undefined : content
    if (known.current) saveThreadDraftContent(threadId, content)
    else clearThreadDraftContent(threadId)
  }

  /** Leaves the stored draft as it is. */
  function show({ segments, attachments: files }: DraftContent, undoable = false): void {
    isShowing.current = true
    if (segments.length === 0) editor.current?.clear()
    else if (JSON.stringify(segments) !== JSON.stringify(read().segments))
      editor.current?.restoreFromSegments(segments, { undoable })
    attachments.restore(files)
    isShowing.current = false
    setHasText(segmentsToPromptText(segments) !== '')
    if (document.activeElement?.closest(`[data-compose-dock="${CSS.escape(threadId)}"] [contenteditable]`))
      editor.current?.placeCaret('end')
  }

  function replace(content: DraftContent): void {
    show(content)
    save()
  }

  const follow = useEffectEvent((stored: DraftContent | undefined) => {
    if (stored === known.current) return
    known.current = stored
    show(stored ?? emptyDraft)
  })
  useLayoutEffect(
    () =>
      useAppStore.subscribe(
        (state) => state.threadDraftContents[threadId],
        (stored) => follow(stored),
        { fireImmediately: true },
      ),
    [threadId],
  )

  const inbox = useComposerInputInboxStore((state) => state.itemsByComposer[threadId])
  useEffect(() => {
    if (inbox && editor.current) drainComposerInputInbox(editor.current, [threadId])
  }, [inbox, threadId])
  useBrowserAttachInboxDrain(threadId, attachments.addPicked)

  /** Puts a text before what is there, and the caret after both. */
  function recover(content: DraftContent): void {
    show(mergeDraftContent(content, read()), true)
    save()
    editor.current?.placeCaret('end')
  }

  const takeBack = useEffectEvent(() => {
    const message = editor.current && useDraftRestoreStore.getState().take(threadId)
    if (message) recover(buildDraftFromUserContent(message, commands))
  })
  useEffect(() => {
    queueMicrotask(() => takeBack())
    return useDraftRestoreStore.subscribe(() => takeBack())
  }, [])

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

/*
 * Ties an `AttachmentList` to a component: the list holds the state, and React subscribes to its
 * snapshots.
 */
import { useEffect, useLayoutEffect, useState, useSyncExternalStore } from 'react'
import { AttachmentList, type AttachmentListOptions } from './attachmentList.ts'

/** The attachments of a composer while it is mounted. The returned functions are stable across renders. */
export function useDraftAttachments({ source, onDraftChange }: AttachmentListOptions = {}) {
  const [list] = useState(() => new AttachmentList())
  const attachments = useSyncExternalStore(list.subscribe, list.getSnapshot)
  // Layout effects run before passive ones, so the list has its options before `mount` is called
  // below.
  useLayoutEffect(() => {
    list.setOptions({ source, onDraftChange })
  }, [list, source, onDraftChange])
  useEffect(() => list.mount(), [list])

  // These are called without `list` in front, so they must not depend on `this` being set by the
  // caller.
  const { getAttachments, getDraftAttachments, toSegments } = list
  const { addFiles, addClipboardImage, addPicked, removeAttachment, clearAll, restore, swap } = list
  return {
    attachments,
    getAttachments,
    getDraftAttachments,
    toSegments,
    addFiles,
    addClipboardImage,
    addPicked,
    removeAttachment,
    clearAll,
    restore,
    swap,
  }
}

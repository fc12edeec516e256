import { Paperclip } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import { createPortal } from 'react-dom'
import { t } from '../../frame/text/t.ts'
import { readBridge } from '../../runtime/bridge.ts'
import type { DraftAttachment } from '../../state/drafts/draftContent.ts'
import { COMPOSER_FILE_DRAG_TYPE, draggedFile, type FileRoot } from '../composerFileDrag.ts'

export type FileDropProps = {
  /** Paths on the host, or on the machine that `source` names. */
  onAttachFiles?: (paths: string[], source?: DraftAttachment['source']) => void
  /** The folder that the agent will work in, or in a copy of it. */
  draftRoot?: FileRoot | undefined
  /** When given, files from outside the window come here instead. */
  onImportFiles?: (files: File[]) => void
  /** Gets those that lie in no folder, such as a picture out of a web page. */
  onPasteFiles?: (files: readonly File[]) => void
  /** `panel` takes drops anywhere on the enclosing `data-quorvane-attachment-drop-target`. */
  attachmentDropScope?: 'composer' | 'panel'
}

/** Takes the files that are dropped on a composer, and says so while they are dragged over it. */
export function FileDropOverlay({
  shell,
  attachmentDropScope,
  onAttachFiles,
  draftRoot,
  onImportFiles,
  onPasteFiles,
}: FileDropProps & { shell: HTMLElement }) {
  const panel =
    attachmentDropScope === 'panel'
      ? shell.closest<HTMLElement>('[data-quorvane-attachment-drop-target]')
      : null
  const target = panel ?? shell
  const [isOver, setIsOver] = useState(false)

  const accepts = useEffectEvent(({ types }: DataTransfer) =>
    types.includes(COMPOSER_FILE_DRAG_TYPE) && onAttachFiles
      ? true
      : types.includes('Files') && Boolean(onAttachFiles ?? onImportFiles),
  )
  const take = useEffectEvent((data: DataTransfer) => {
    const files = [...data.files]
    if (data.types.includes(COMPOSER_FILE_DRAG_TYPE)) {
      const file = draggedFile(data, draftRoot)
      if (file?.source) onAttachFiles?.([file.path], file.source)
      else if (file) onAttachFiles?.([file.path])
    } else if (files.length > 0) {
      if (onImportFiles) return onImportFiles(files)
      const pathOf = (file: File) => readBridge()?.getDroppedFilePaths?.([file])[0]
      const paths = files.flatMap((file) => pathOf(file) ?? [])
      if (paths.length > 0) onAttachFiles?.(paths)
      if (paths.length < files.length) onPasteFiles?.(files.filter((file) => !pathOf(file)))
    }
  })

  useEffect(() => {
    const listening = new AbortController()
    const { signal } = listening
    // Each child that the pointer crosses sends an enter and a leave of its own.
    let depth = 0
    const setDepth = (next: number) => setIsOver((depth = Math.max(next, 0)) > 0)
    const onAccepted = (type: 'dragenter' | 'dragover' | 'drop', then?: (data: DataTransfer) => void) => {
      const listener = (event: DragEvent) => {
        if (!event.dataTransfer || !accepts(event.dataTransfer)) return
        event.preventDefault()
        event.dataTransfer.dropEffect = 'copy'
        then?.(event.dataTransfer)
      }
      target.addEventListener(type, listener, { signal })
    }
    onAccepted('dragenter', () => setDepth(depth + 1))
    onAccepted('dragover')
    onAccepted('drop', (data) => {
      setDepth(0)
      take(data)
    })
    target.addEventListener('dragleave', () => setDepth(depth - 1), { signal })
    for (const type of ['dragend', 'blur']) addEventListener(type, () => setDepth(0), { signal })
    return () => {
      listening.abort()
      setDepth(0)
    }
  }, [target])

  if (!isOver) return null
  return createPortal(
    <div className={`quorvane-composer-drop ${panel ? 'inset-2' : 'inset-0'}`}>
      {panel && <Paperclip aria-hidden className="size-6 text-accent" />}
      {t('Drop files to attach')}
    </div>,
    target,
  )
}

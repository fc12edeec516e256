import { Paperclip } from 'lucide-react'
import { useEffect, useEffectEvent, useState } from 'react'
import { createPortal } from 'react-dom'
import { t } from '../../frame/text/t.ts'
import { readBridge } from '../../runtime/bridge.ts'
import type { DraftAttachment } from '../../state/drafts/draftContent.ts'
import { COMPOSER_FILE_DRAG_TYPE, draggedFile, type FileRoot } from '../composerFileDrag.ts'

export type FileDropProps = {
  /** Called with paths on the composer's host, or on the machine in `source` if that is set. */
  onAttachFiles?: (paths: string[], source?: DraftAttachment['source']) => void
  /** The folder in which the agent will work, or the folder that will be copied for it. */
  draftRoot?: FileRoot | undefined
  /** If set, gets the files that are dropped from outside the window. */
  onImportFiles?: (files: File[]) => void
  /** Gets files without a path, such as an image from a web page. */
  onPasteFiles?: (files: readonly File[]) => void
  /** `panel` accepts drops anywhere in the enclosing `data-quorvane-attachment-drop-target`. */
  attachmentDropScope?: 'composer' | 'panel'
}

/** Accepts files that are dropped on a composer. Shows a hint while files are dragged over it. */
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
    // Drag events also fire whenever the pointer enters or leaves a child element, so count them.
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

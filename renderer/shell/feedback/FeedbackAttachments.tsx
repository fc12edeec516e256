/*
 * Shows the files of a feedback report with previews, and takes more of them from drops and a
 * hidden file input. It keeps no list of its own: additions and removals go to the parent through
 * callbacks, and the parent passes the new list back. `areAttachable` is exported so that the
 * parent can check a list before accepting it.
 */
import { FileVideo, Paperclip, X } from 'lucide-react'
import { useCallback, useRef } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { mediaKindForPath } from '../../frame/util/paths.ts'

const MAX_FILES = 5
const MAX_FILE_BYTES = 10_000_000
const ENDINGS = ['.png', '.jpg', '.jpeg', '.webp', '.gif', '.mp4', '.webm']

export function areAttachable(files: readonly File[]): boolean {
  // An empty file is refused, and a file of exactly 10,000,000 bytes still passes. The type is
  // judged by the name alone, in any letter case, so "Shot.PNG" passes.
  const isAllowed = ({ name, size }: File) =>
    size > 0 && size <= MAX_FILE_BYTES && ENDINGS.some((ending) => name.toLowerCase().endsWith(ending))
  // Expects the whole list, not only the new files: three present and three added make six, which
  // is refused.
  return files.length <= MAX_FILES && files.every(isAllowed)
}

type Props = {
  files: readonly File[]
  isLocked: boolean
  onAdd: (files: FileList) => void
  /**
   * Gets the same `File` object that is in `files`, so the parent can find it by identity even if
   * two files share a name.
   */
  onRemove: (file: File) => void
}

export function FeedbackAttachments({ files, isLocked, onAdd, onRemove }: Props) {
  const picker = useRef<HTMLInputElement>(null)
  return (
    <div
      role="group"
      aria-label={t('Files')}
      className="flex flex-col gap-1 text-sm"
      onDragOver={(event) => event.preventDefault()}
      onDrop={(event) => {
        // Without this, the browser would handle the dropped file itself, for example by opening
        // it. The drop only arrives because `onDragOver` prevents its default too.
        event.preventDefault()
        onAdd(event.dataTransfer.files)
      }}
    >
      <p className="text-xs text-muted">{t('Files (optional)')}</p>
      <p className="text-xs text-muted">{t('Add screenshots or recordings, or paste them here.')}</p>
      {files.map((file, index) => (
        <div key={`${index}:${file.name}`} className="flex items-start gap-1">
          <Preview file={file} />
          <IconButton
            label={t('Remove {name}', { name: file.name })}
            isDisabled={isLocked}
            onPress={() => onRemove(file)}
          >
            <X />
          </IconButton>
        </div>
      ))}
      <Button
        fullWidth
        variant="ghost"
        className="border border-dashed border-border"
        isDisabled={isLocked}
        onPress={() => picker.current?.click()}
      >
        <Paperclip />
        {t('Add files')}
      </Button>
      <input
        ref={picker}
        hidden
        multiple
        type="file"
        accept={ENDINGS.join(',')}
        onChange={({ target }) => {
          // Has to come before the reset below, which also clears the input's selected files.
          if (target.files) onAdd(target.files)
          // Without the reset, picking the same file again after removing it would cause no change
          // event.
          target.value = ''
        }}
      />
    </div>
  )
}

function Preview({ file }: { file: File }) {
  const isImage = mediaKindForPath(file.name)?.kind === 'image'
  // React calls a ref again when its identity changes. `useCallback` keeps it the same for one
  // file, so a render doesn't create a new URL and load the preview again.
  const show = useCallback(
    (element: { src: string } | null) => {
      // Each element gets its own URL, so an image has two, one for the thumbnail and one for the
      // large view. The URL keeps the file's data available until it is revoked, which the
      // returned cleanup does when the element goes away.
      const url = URL.createObjectURL(file)
      if (element) element.src = url
      return () => URL.revokeObjectURL(url)
    },
    [file],
  )
  return (
    <details className="min-w-0 flex-1">
      <summary className="flex h-row items-center gap-2 text-foreground">
        {isImage ? (
          <img ref={show} alt="" className="size-5 rounded-xs object-cover" />
        ) : (
          <FileVideo aria-hidden className="size-4 text-muted" />
        )}
        <span className="truncate">{file.name}</span>
        <span className="shrink-0 text-xs text-muted">
          {t('{size} KB', { size: Math.ceil(file.size / 1024) })}
        </span>
      </summary>
      {isImage ? (
        <img ref={show} alt={file.name} className="max-h-64 rounded-md" />
      ) : (
        <video ref={show} muted controls className="max-h-64 rounded-md" />
      )}
    </details>
  )
}

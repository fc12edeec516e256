import { Download } from 'lucide-react'
import { useEffect, useState, type MouseEvent } from 'react'
import { isOnlyDownloadable, localLinkLabel, localPathFromHref } from '../../agents/transcript/localLinks.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { FileIcon } from '../../frame/fileIcons/FileIcon.tsx'
import { ResponsiveContextMenuTrigger } from '../../frame/controls/menu/ResponsiveContextMenuTrigger.tsx'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { pathBasename } from '../../frame/util/paths.ts'
import { openExternalWithToast } from '../../runtime/values/links.ts'
import { resolveBareBasename } from '../../thread-pane/pane/createChatPaneFileActions.ts'
import { useItemMarkdownContext, type ItemContext } from '../ItemMarkdownContext.ts'
import { downloadChatFile } from '../media/chatMediaSource.ts'
import { isWebUrl } from '../media/localMediaUrls.ts'

type Props = {
  path: string
  name?: string
  mimeType?: string
  line?: number
  /** How the place in the file is shown: `12-20`, or `12:5` with a column. */
  lines?: string
  onOpen?: (path: string, line?: number) => Promise<void> | void
  isStatic?: boolean
}

export function FilePathChip(props: Props) {
  const context = useItemMarkdownContext() ?? {}
  const key = `${JSON.stringify(context.mediaLocation ?? context.projectLocation)}\0${props.path}`
  return <FileChip key={key} {...props} context={context} />
}

export function LocalFileLinkChip({
  src,
  name,
  mimeType,
}: {
  src: string
  name?: string
  mimeType?: string
}) {
  const onOpen = useItemMarkdownContext()?.openProjectRelativePath
  return (
    <FilePathChip
      path={localPathFromHref(src) ?? src}
      name={localLinkLabel(src, name)}
      mimeType={mimeType}
      onOpen={onOpen}
    />
  )
}

function FileChip({
  path,
  name,
  mimeType,
  line,
  lines: writtenLines,
  onOpen,
  isStatic,
  context,
}: Props & { context: ItemContext }) {
  const isAttachment = isOnlyDownloadable(path, mimeType)
  const { download, isBusy } = useDownload(path, isAttachment, context)
  // Disables the chip after a failure, because another press would fail again.
  const [isInert, setInert] = useState(false)
  const label = name?.trim() || pathBasename(path)
  // The folders in the label, if it contains any. If the path ends with the label, their names may contain
  // spaces. Otherwise, the label may be prose, where a slash can stand between two words.
  const folder = (path.endsWith(label) ? /^.*[/\\](?=.)/ : /^\S*[/\\](?=.)/).exec(label)?.[0] ?? ''
  const lines = line === undefined ? '' : (writtenLines ?? String(line))
  const title = lines ? `${path}:${lines}` : path

  async function open(): Promise<void> {
    try {
      await onOpen?.(path, line)
    } catch (error) {
      setInert(true)
      showFailure(error)
    }
  }
  function handleClick(event: MouseEvent): void {
    event.preventDefault()
    event.stopPropagation()
    if (isAttachment || isWebUrl(path)) download?.()
    else if (!isInert) ignoreFailure(open())
  }

  const content = (
    <>
      {isBusy ? (
        <PixelLoader size="xxs" className="quorvane-inline-path-chip__icon" />
      ) : (
        <FileIcon path={path} className="quorvane-inline-path-chip__icon" />
      )}
      <span className="quorvane-inline-path-chip__name">
        {folder && <span className="quorvane-inline-path-chip__folder">{folder}</span>}
        <span className="quorvane-inline-path-chip__file">{label.slice(folder.length)}</span>
      </span>
      {lines && (
        <span className="quorvane-inline-path-chip__line" data-lines={lines}>
          {/*
           * CSS hides this text, and shows the line numbers through `data-lines`. It is only there to be
           * copied with the rest of the message.
           */}
          <span>{`:${lines}`}</span>
        </span>
      )}
      {isAttachment && !isStatic && (
        <Download aria-hidden className="quorvane-inline-path-chip__icon text-muted" />
      )}
    </>
  )
  const still = (
    <span title={title} className="quorvane-inline-path-chip quorvane-inline-path-chip--static">
      {content}
    </span>
  )
  if (isStatic) return still
  // On pages without an editor, the chip shows the file, but isn't a button.
  const canPress = onOpen || isAttachment || isWebUrl(path)
  return (
    <ResponsiveContextMenuTrigger
      as="span"
      label={label}
      items={[{ id: 'download', label: t('Download'), icon: <Download />, isDisabled: !download || isBusy }]}
      onAction={() => download?.()}
    >
      {canPress ? (
        <button
          type="button"
          title={title}
          // Screen readers would read the folders and the name as two words, because they are separate boxes.
          aria-label={lines ? `${label} · L${lines}` : label}
          aria-busy={isBusy}
          aria-disabled={isInert || (isAttachment && !download)}
          disabled={(isInert || isAttachment) && !download}
          className={`quorvane-inline-path-chip ${isInert ? 'quorvane-inline-path-chip--inert' : ''}`}
          onClick={handleClick}
        >
          {content}
        </button>
      ) : (
        still
      )}
    </ResponsiveContextMenuTrigger>
  )
}

/** Returns a function that downloads a file (`download`). It is undefined if the file can't be reached. */
function useDownload(path: string, isAttachment: boolean, context: ItemContext) {
  const [running, setRunning] = useState<AbortController>()
  useEffect(() => () => running?.abort(), [running])
  const location = context.mediaLocation ?? context.projectLocation
  const localPath = localPathFromHref(path)
  if (isWebUrl(path)) return { download: () => openExternalWithToast(path), isBusy: false }
  if (!location || !localPath) return { isBusy: false }

  const run = async (signal: AbortSignal) => {
    const isBareName = context.projectLocation && !isAttachment && !/[/\\]/.test(localPath)
    const found = isBareName
      ? await resolveBareBasename(localPath, location, context.projectRootNames)
      : localPath
    if (!signal.aborted) await downloadChatFile(location, found, signal)
  }
  function download(): void {
    if (running) return
    const controller = new AbortController()
    setRunning(controller)
    run(controller.signal)
      .catch((error: unknown) => {
        if (controller.signal.aborted) return
        showFailure(error, { title: t("The file couldn't be downloaded") })
      })
      .finally(() => setRunning(undefined))
  }
  return { download, isBusy: running !== undefined }
}

import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { pathBasename } from '../../frame/util/paths.ts'
import { callHost } from '../../runtime/bridge.ts'
import { hasClientCapability } from '../../runtime/clientRuntime.ts'
import { openSystemBrowserUrl } from '../../runtime/values/links.ts'
import { isClientDraftAssetPath } from '../../state/drafts/clientDraftDatabase.ts'
import { loadDraftAttachmentBlob } from '../../state/drafts/draftAttachments.ts'
import { createChatMediaSource } from './chatMediaSource.ts'

type PdfFile = Parameters<typeof loadDraftAttachmentBlob>[0]

const PDF = 'application/pdf'

/**
 * Shows a PDF in the browser's own viewer, or in the system's if this is a desktop window and only has a copy of
 * the file. Call it during the press, or the browser blocks the window.
 */
export function openPdfPreview(fileOrPath: PdfFile | string, location?: ProjectLocation): void {
  const file =
    typeof fileOrPath === 'string'
      ? { path: fileOrPath, name: pathBasename(fileOrPath), mimeType: PDF }
      : fileOrPath
  const isOnHost = location && !isClientDraftAssetPath(file.path)
  const hostUrl = async () => (await createChatMediaSource(location!, file.path)).url
  if (hasClientCapability('nativeShell')) {
    const opened = isOnHost ? hostUrl().then(openSystemBrowserUrl) : openCopy(file)
    return void opened.catch(showFailure)
  }

  // Don't use "noopener", because there would be no window object to set the address.
  const viewer = window.open('about:blank', '_blank')
  if (!viewer) return
  viewer.opener = null
  const address = isOnHost
    ? hostUrl()
    : loadDraftAttachmentBlob(file).then(({ blob }) => addressWhileOpen(blob, viewer))
  address.then(
    (url) => viewer.location.replace(url),
    (error: unknown) => {
      viewer.close()
      showFailure(error)
    },
  )
}

/** Opens a PDF of an unsent message. Other programs can't read the address at which this page keeps it. */
async function openCopy(file: PdfFile): Promise<void> {
  const { blob } = await loadDraftAttachmentBlob(file)
  await callHost('browserPreviewClientPdf', { data: new Uint8Array(await blob.arrayBuffer()) })
}

function addressWhileOpen(blob: Blob, viewer: Window): string {
  // Forces the type. With its own type, a page that claims to be a PDF would run with this app's permissions.
  const url = URL.createObjectURL(new Blob([blob], { type: PDF }))
  const timer = setInterval(() => {
    if (!viewer.closed) return
    clearInterval(timer)
    URL.revokeObjectURL(url)
  }, 1000)
  return url
}

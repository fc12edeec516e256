import { useEffect, useState } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { isClientDraftAssetPath } from '../../state/drafts/clientDraftDatabase.ts'
import { loadDraftAttachmentBlob } from '../../state/drafts/draftAttachments.ts'
import type { DraftAttachment } from '../../state/drafts/draftContent.ts'

/**
 * Returns the URL of an image whose message is still being sent, because no host can provide the image yet.
 * Images in a composer use `previewUrl` instead.
 */
export function useKeptImageUrl({ path, name, previewUrl }: DraftAttachment): string | undefined {
  const [url, setUrl] = useState<string>()
  const isKept = !previewUrl && isClientDraftAssetPath(path)
  useEffect(() => {
    if (!isKept) return undefined
    let made: string | undefined
    let isOver = false
    async function read() {
      const { blob } = await loadDraftAttachmentBlob({ path, name })
      if (!isOver) setUrl((made = URL.createObjectURL(blob)))
    }
    ignoreFailure(read()) // On failure, the attachment is shown without its image.
    return () => {
      isOver = true
      setUrl(undefined)
      if (made) URL.revokeObjectURL(made)
    }
  }, [isKept, path, name])
  return url
}

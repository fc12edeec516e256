import { useEffect, useState } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { isClientDraftAssetPath } from '../../state/drafts/clientDraftDatabase.ts'
import { loadDraftAttachmentBlob } from '../../state/drafts/draftAttachments.ts'
import type { DraftAttachment } from '../../state/drafts/draftContent.ts'

/**
 * Returns a URL for an image that is only in this browser's storage so far, because its message is still being
 * sent. Undefined for all others, and for images that have a `previewUrl`, as in a composer.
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

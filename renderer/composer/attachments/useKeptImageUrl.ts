import { useEffect, useState } from 'react'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { isClientDraftAssetPath } from '../../state/drafts/clientDraftDatabase.ts'
import { loadDraftAttachmentBlob } from '../../state/drafts/draftAttachments.ts'
import type { DraftAttachment } from '../../state/drafts/draftContent.ts'

/** The picture of a message on its way, which no host has yet. Composers bring previews of their own. */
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
    ignoreFailure(read()) // It is shown without a picture.
    return () => {
      isOver = true
      setUrl(undefined)
      if (made) URL.revokeObjectURL(made)
    }
  }, [isKept, path, name])
  return url
}

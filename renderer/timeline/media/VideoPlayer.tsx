import { useCallback, useState } from 'react'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { t } from '../../frame/text/t.ts'
import { fileUrlToPath } from '../../state/conversation/projection/fileUrlToPath.ts'
import { useHostMediaSource } from './useHostMediaSource.ts'

type Props = {
  /** A web, blob or data address is played as it is. Anything else is a file at `location`. */
  src: string
  location?: ProjectLocation
  name?: string
  autoPlay?: boolean
  className?: string
  onLoadedMetadata?: () => void
}

export function VideoPlayer({ src, location, name, className, ...props }: Props) {
  const [attempt, setAttempt] = useState(0)
  const [failedUrl, setFailedUrl] = useState<string>()
  const isDirect = /^(?:https?:\/\/|blob:|data:)/i.test(src)
  const media = useHostMediaSource(isDirect ? undefined : location, fileUrlToPath(src) ?? src, 0, attempt)
  const url = isDirect ? src : media.source?.url
  const hasFailed = url ? url === failedUrl : media.failed

  // When the player is removed from the page, unload its video. Otherwise, the browser would go on loading
  // it.
  const attach = useCallback(
    (video: HTMLVideoElement) => {
      video.src = url!
      return () => {
        video.pause()
        video.removeAttribute('src')
        video.load()
      }
    },
    [url],
  )
  function retry(): void {
    setFailedUrl(undefined)
    setAttempt(attempt + 1)
  }

  if (url && !hasFailed) {
    return (
      // oxlint-disable-next-line jsx-a11y/media-has-caption -- recordings of agents have none
      <video
        ref={attach}
        controls
        playsInline
        // Another site isn't contacted until the user plays the video.
        preload={/^https?:/i.test(src) ? 'none' : 'metadata'}
        aria-label={name || t('Video')}
        className={className}
        onError={() => setFailedUrl(url)}
        {...props}
      />
    )
  }
  return (
    <span className="flex min-h-20 items-center justify-center gap-3 px-3 text-sm text-muted">
      <span role="status">{hasFailed ? t("The video couldn't be loaded.") : t('Loading video…')}</span>
      {hasFailed && (
        <Button size="sm" variant="secondary" onPress={retry}>
          {t('Retry')}
        </Button>
      )}
    </span>
  )
}

/*
 * Gets a URL for a media file from the host and shows it in an image view or in the browser's own
 * audio or video player. The modification time and the reload count are passed to
 * useHostMediaSource, and a new URL creates a new player, because the URL is the player's key. The
 * position outlives the player in a ref of MediaFileView: the old player stores it when detached,
 * and the new one reads it once its metadata has loaded.
 */
import { FileQuestion, RotateCw } from 'lucide-react'
import { type ReactNode, type RefObject, type SyntheticEvent, useCallback, useRef, useState } from 'react'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { CenteredLoader } from '../../frame/controls/CenteredLoader.tsx'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { mediaKindForPath, pathBasename } from '../../frame/util/paths.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { MobileCircleButton, MobilePageBottomActions } from '../../shell/phone/pageSlots.tsx'
import { useHostMediaSource } from '../../timeline/media/useHostMediaSource.ts'
import { ImageFileView } from './ImageFileView.tsx'
import { type MediaDetails, MediaDetailsLine } from './MediaDetailsLine.tsx'

type Playback = { time: number; paused: boolean }

/**
 * Shows an image, video or sound, loaded directly from the host. If the file changes, playback continues at
 * the same position.
 */
export function MediaFileView({
  path,
  location,
  modifiedAtMs,
}: {
  path: string
  location: ProjectLocation
  modifiedAtMs: number
}) {
  const [reloads, setReloads] = useState(0)
  const { source, failed } = useHostMediaSource(location, path, modifiedAtMs, reloads)
  // Starts as paused, so that a file doesn't play by itself when it is first opened.
  const playbackRef = useRef<Playback>({ time: 0, paused: true })
  const kind = mediaKindForPath(path)?.kind
  const fallback = <EmptyState icon={FileQuestion} title={t("This file can't be shown.")} />
  const shown = source && {
    src: source.url,
    sizeBytes: typeof source.sizeBytes === 'number' ? source.sizeBytes : undefined,
    fallback,
  }
  return (
    <div className="flex size-full flex-col">
      <ReloadButton onPress={() => setReloads(reloads + 1)} />
      {!shown && (failed ? fallback : <CenteredLoader />)}
      {shown && kind === 'image' && <ImageFileView {...shown} fileName={pathBasename(path)} />}
      {shown && kind && kind !== 'image' && (
        <NativeMediaView key={shown.src} {...shown} kind={kind} playbackRef={playbackRef} />
      )}
    </div>
  )
}

function ReloadButton({ onPress }: { onPress: () => void }) {
  return useCompactLayout() ? (
    <MobilePageBottomActions side="right">
      <MobileCircleButton aria-label={t('Reload')} onPress={onPress}>
        <RotateCw />
      </MobileCircleButton>
    </MobilePageBottomActions>
  ) : (
    <IconButton size="sm" label={t('Reload')} className="m-1 self-end" onPress={onPress}>
      <RotateCw />
    </IconButton>
  )
}

type PlayerProps = {
  kind: 'audio' | 'video'
  src: string
  sizeBytes: number | undefined
  fallback: ReactNode
  playbackRef: RefObject<Playback>
}

/**
 * The kind is renamed to Player because JSX treats only a capitalised name as a variable. Its
 * value is the name of the element to render.
 */
function NativeMediaView({ kind: Player, src, sizeBytes, fallback, playbackRef }: PlayerProps) {
  const [details, setDetails] = useState<MediaDetails | 'failed'>({})
  // React calls this with the element and runs the returned function on detaching. It must stay
  // the same between renders, or each render would detach the player and interrupt playback. The
  // src is set here rather than as a prop, because React wouldn't set an unchanged prop again
  // after the cleanup removed it.
  const attach = useCallback(
    (player: HTMLMediaElement | null) => {
      if (!player) return undefined
      player.setAttribute('src', src)
      return () => {
        // Must come before load(), which resets the player. Without metadata, the player hasn't
        // taken over the stored position yet, so that position is kept for the next one.
        if (player.readyState) playbackRef.current = { time: player.currentTime, paused: player.paused }
        // Stop loading, because a player continues to load even after it was removed from the page, and its
        // URL is about to expire.
        player.removeAttribute('src')
        player.load()
      }
    },
    [playbackRef, src],
  )
  // Waits for the metadata, because the duration and the dimensions are unknown before.
  function resume({ currentTarget: player }: SyntheticEvent<HTMLMediaElement>) {
    const { time, paused } = playbackRef.current
    // Is false for a sound, and spreading false adds nothing to the details.
    const size = player instanceof HTMLVideoElement && {
      width: player.videoWidth,
      height: player.videoHeight,
    }
    setDetails({ duration: player.duration, ...size })
    // The changed file may be shorter: with 90 seconds stored and a duration of 60, the player
    // goes to 60.
    if (time > 0) player.currentTime = Math.min(time, player.duration)
    // The browser may refuse to play without a user's action. The player then just stays paused.
    if (!paused) ignoreFailure(player.play())
  }
  if (details === 'failed') return fallback
  return (
    <>
      <div className="flex min-h-0 flex-1 items-center justify-center p-4">
        <Player
          ref={attach}
          controls
          playsInline
          preload="metadata"
          aria-label={t(Player === 'video' ? 'Video player' : 'Audio player')}
          className="max-h-full max-w-full"
          onLoadedMetadata={resume}
          onError={() => setDetails('failed')}
        />
      </div>
      <MediaDetailsLine {...details} sizeBytes={sizeBytes} />
    </>
  )
}

/*
 * Shows an image scaled down to fit the available space, with its dimensions and file size below,
 * and opens it in a lightbox when pressed. SvgPreview turns the text of a drawing into a data URL
 * and uses the same view.
 */
import { ImageOff } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { EmptyState } from '../../frame/controls/EmptyState.tsx'
import { t } from '../../frame/text/t.ts'
import { pathBasename } from '../../frame/util/paths.ts'
import { openImageLightbox } from '../../timeline/media/lightbox/lightboxStore.ts'
import { MediaDetailsLine } from './MediaDetailsLine.tsx'

type Props = { src: string; fileName: string; sizeBytes: number | undefined; fallback: ReactNode }

export function ImageFileView({ src, fileName, sizeBytes, fallback }: Props) {
  // Both states keep the src they belong to. After src changes, the old dimensions are no longer
  // shown and the former failure no longer counts, without any code to reset them.
  const [loaded, setLoaded] = useState<{ src: string; width: number; height: number }>()
  const [failedSrc, setFailedSrc] = useState<string>()
  if (src === failedSrc) return fallback
  return (
    <div className="flex size-full min-h-0 flex-col">
      <button
        type="button"
        aria-label={t('Enlarge {name}', { name: fileName })}
        className="flex min-h-0 flex-1 cursor-zoom-in items-center justify-center p-4 -outline-offset-2 outline-focus focus-visible:outline-2"
        onClick={() => openImageLightbox([{ src, alt: fileName, fileName }])}
      >
        <img
          src={src}
          alt=""
          decoding="async"
          draggable={false}
          className="max-h-full max-w-full object-contain"
          onLoad={({ currentTarget: image }) =>
            setLoaded({ src, width: image.naturalWidth, height: image.naturalHeight })
          }
          onError={() => setFailedSrc(src)}
        />
      </button>
      <MediaDetailsLine {...(loaded?.src === src && loaded)} sizeBytes={sizeBytes} />
    </div>
  )
}

/** Renders an SVG file as an image, so that its scripts don't run. */
export function SvgPreview({ path, text }: { path: string; text: string }) {
  // The text must be encoded, because a # as in a colour would otherwise end the data URL. The
  // size is counted in UTF-8 bytes, so an "é" counts as 2.
  return (
    <ImageFileView
      src={`data:image/svg+xml;charset=utf-8,${encodeURIComponent(text)}`}
      fileName={pathBasename(path)}
      sizeBytes={new TextEncoder().encode(text).length}
      fallback={<EmptyState icon={ImageOff} title={t("This drawing can't be shown.")} />}
    />
  )
}

import { type SyntheticEvent, useEffect, useState } from 'react'
import { withThumbnailSize } from '../../timeline/media/withThumbnailSize.ts'
import { type ImageFit, shrinkImage } from './shrinkImage.ts'

/**
 * Returns the URL of an image at the size at which it is displayed, because large images would fill up the
 * memory. The desktop app scales local files itself. All other images are scaled here once they have loaded.
 */
export function useImageThumbnailUrl(
  source: string,
  cssSize: number,
  options: { resolutionScale?: number; fit?: ImageFit } = {},
) {
  const { fit = 'cover', resolutionScale = 1 } = options
  const scale = Number.isFinite(resolutionScale) && resolutionScale > 0 ? resolutionScale : 1
  const key = [source, cssSize, fit, scale, devicePixelRatio].join('|')
  const [loaded, setLoaded] = useState<{ key: string; image: HTMLImageElement }>()
  const [shrunk, setShrunk] = useState<{ key: string; url: string }>()
  const image = loaded?.key === key ? loaded.image : undefined

  useEffect(() => {
    if (!image) return undefined
    let isWanted = true
    const making = shrinkImage(image, fit, scale)
    void making.then((url) => isWanted && url && setShrunk({ key, url }))
    return () => {
      isWanted = false
      setShrunk(undefined)
      void making.then((url) => url && URL.revokeObjectURL(url))
    }
  }, [image, key, fit, scale])

  const displaySrc =
    withThumbnailSize(source, cssSize * devicePixelRatio * scale) ??
    (shrunk?.key === key ? shrunk.url : source)
  const onLoad = ({ currentTarget }: SyntheticEvent<HTMLImageElement>) => {
    if (displaySrc === source) setLoaded({ key, image: currentTarget })
  }
  return { displaySrc, onLoad }
}

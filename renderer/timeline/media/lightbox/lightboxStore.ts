import { create } from 'zustand'
import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import type { ImageResource } from '../imageResource.ts'

export type LightboxItem = {
  kind?: 'video'
  /** The image's address. May be empty if there is a `resource`, which provides it. */
  src: string
  /** A smaller version that has already loaded. Shown until the full image is decoded. */
  previewSrc?: string
  /** A tiny version for thumbnails. */
  stripPreviewSrc?: string
  alt?: string
  fileName?: string
  mime?: string
  width?: number
  height?: number
  /** Reads an image whose address can't be fetched. */
  readBytes?: () => Promise<Uint8Array>
  resource?: ImageResource
  videoPath?: string
  mediaLocation?: ProjectLocation
}

type Options = {
  /** A thread whose new images are added to the list while the lightbox is open. */
  liveThreadId?: string | null
  includeThreadVideos?: boolean
  onClose?: () => void
}

export type LightboxRequest = Options & {
  images: readonly LightboxItem[]
  initialIndex: number
  nonce: number
}

export const useLightboxStore = create<{ request?: LightboxRequest }>()(() => ({}))

/**
 * Incremented each time the lightbox opens or closes, so that a delayed opening can check whether it is still
 * wanted.
 */
let generation = 0
export const getLightboxGeneration = (): number => generation

export const mediaKeyOf = ({ resource, src }: LightboxItem): string => resource?.key ?? src

export function openImageLightbox(items: readonly LightboxItem[], index = 0, options: Options = {}): void {
  if (items.length === 0) return
  const initialIndex = Math.max(0, Math.min(index, items.length - 1))
  show({ ...options, images: [...items], initialIndex, nonce: generation })
}

export const closeImageLightbox = (): void => show(undefined)

function show(request: LightboxRequest | undefined): void {
  generation++
  useLightboxStore.getState().request?.onClose?.()
  useLightboxStore.setState({ request })
}

/**
 * Closes the lightbox if its list contains this address. Call it when the address has become invalid. A list
 * that is updated with a thread's images stays open.
 */
export function closeLightboxShowing(url: string): void {
  const { request } = useLightboxStore.getState()
  if (request && !request.liveThreadId && request.images.some(({ src }) => src === url)) closeImageLightbox()
}

/**
 * Updates the open lightbox with the thread's current images. Keeps what only the lightbox knows about an
 * image, such as its preview.
 */
export function syncLiveLightboxImages(threadId: string, items: readonly LightboxItem[]): void {
  const { request } = useLightboxStore.getState()
  if (request?.liveThreadId !== threadId || items.length === 0) return
  const known = new Map(request.images.map((item) => [mediaKeyOf(item), item]))
  const images = items.map((item) => ({ ...known.get(mediaKeyOf(item)), ...item }))
  useLightboxStore.setState({ request: { ...request, images } })
}

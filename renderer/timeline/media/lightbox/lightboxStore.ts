import { create } from 'zustand'
import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import type { ImageResource } from '../imageResource.ts'

export type LightboxItem = {
  kind?: 'video'
  /** May be empty where `resource` brings it. */
  src: string
  /** A smaller form that has loaded already. It stands in until the full image is decoded. */
  previewSrc?: string
  /** A tiny form, good for a thumbnail. */
  stripPreviewSrc?: string
  alt?: string
  fileName?: string
  mime?: string
  width?: number
  height?: number
  /** For addresses that can't be fetched. */
  readBytes?: () => Promise<Uint8Array>
  resource?: ImageResource
  videoPath?: string
  mediaLocation?: ProjectLocation
}

type Options = {
  /** The list follows that thread's images while it is open. */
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

/** Rises with each opening and closing, so that an opening that had to wait can tell whether it is still wanted. */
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

/** For an address that has ceased to work. */
export function closeLightboxShowing(url: string): void {
  const { request } = useLightboxStore.getState()
  if (request && !request.liveThreadId && request.images.some(({ src }) => src === url)) closeImageLightbox()
}

/** What the open list knew of an image, such as its preview, stays with it. */
export function syncLiveLightboxImages(threadId: string, items: readonly LightboxItem[]): void {
  const { request } = useLightboxStore.getState()
  if (request?.liveThreadId !== threadId || items.length === 0) return
  const known = new Map(request.images.map((item) => [mediaKeyOf(item), item]))
  const images = items.map((item) => ({ ...known.get(mediaKeyOf(item)), ...item }))
  useLightboxStore.setState({ request: { ...request, images } })
}

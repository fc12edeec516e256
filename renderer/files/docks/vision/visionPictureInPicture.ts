import type { AgentVisionSnapshot } from '../../../contracts/records/threads/agentVision.ts'
import { watchAgentVision } from '../../../runtime/sockets/agentVision.ts'

/* This file shows what an agent sees in a picture-in-picture window. */

const FRAMES_PER_SECOND = 15

type Mirror = { key: string; video: HTMLVideoElement; stream: MediaStream; unwatch: () => void }

let open: Mirror | undefined
/**
 * Incremented whenever the user opens or closes the picture, to cancel an earlier opening that hasn't
 * finished.
 */
let generation = 0
const listeners = new Set<() => void>()
const tell = () => listeners.forEach((listener) => listener())

const keyOf = (ownerId: string | undefined, hostThreadId: string) => JSON.stringify([ownerId, hostThreadId])

export function subscribeVisionPictureInPicture(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

export const isVisionPictureInPictureActive = (ownerId: string | undefined, hostThreadId: string): boolean =>
  open?.key === keyOf(ownerId, hostThreadId)

function stopVisionPictureInPicture(mirror: Mirror): void {
  if (open !== mirror) return
  open = undefined
  mirror.unwatch()
  for (const track of mirror.stream.getTracks()) track.stop()
  mirror.video.pause()
  mirror.video.srcObject = null
  tell()
}

/**
 * Closes the picture-in-picture window if it shows this thread, and otherwise opens it. Rejects if the
 * browser refuses.
 */
export async function toggleVisionPictureInPicture(
  ownerId: string | undefined,
  hostThreadId: string,
  snapshot: AgentVisionSnapshot,
): Promise<void> {
  const key = keyOf(ownerId, hostThreadId)
  const wasHere = open?.key === key
  generation += 1
  const mine = generation
  const isNewest = () => mine === generation
  if (open) {
    const last = open
    if (document.pictureInPictureElement === last.video) await document.exitPictureInPicture()
    stopVisionPictureInPicture(last)
  }
  if (wasHere || !snapshot.image || !isNewest()) return

  const canvas = document.createElement('canvas')
  const context = canvas.getContext('2d')
  if (!context) return
  let latestDraw = 0
  const draw = async ({ image: src }: AgentVisionSnapshot) => {
    latestDraw += 1
    const thisDraw = latestDraw
    if (!src) return context.clearRect(0, 0, canvas.width, canvas.height)
    const image = new Image()
    image.src = src
    await image.decode()
    if (!isNewest() || thisDraw !== latestDraw) return
    const { naturalWidth: width, naturalHeight: height } = image
    if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height })
    context.drawImage(image, 0, 0)
  }
  await draw(snapshot)
  if (!isNewest()) return

  const stream = canvas.captureStream(FRAMES_PER_SECOND)
  const video = Object.assign(document.createElement('video'), {
    muted: true,
    playsInline: true,
    srcObject: stream,
  })
  // Skip pictures that can't be decoded.
  const unwatch = watchAgentVision(ownerId, hostThreadId, (frame) => void draw(frame).catch(() => undefined))
  const mirror: Mirror = { key, video, stream, unwatch }
  open = mirror
  video.addEventListener('leavepictureinpicture', () => stopVisionPictureInPicture(mirror), { once: true })
  try {
    await video.play()
    if (!isNewest()) return stopVisionPictureInPicture(mirror)
    await video.requestPictureInPicture()
    if (isNewest()) return tell()
    if (document.pictureInPictureElement === video) await document.exitPictureInPicture()
    stopVisionPictureInPicture(mirror)
  } catch (error) {
    stopVisionPictureInPicture(mirror)
    // If the user has toggled the window again, this video was stopped on purpose, so ignore its error.
    if (isNewest()) throw error
  }
}

/*
 * Runs one camera scan from the permission prompt to the release of the camera. It reports
 * progress through `onState`, then decodes one frame after another until `onResult` accepts a text
 * or the signal is aborted.
 */
import { createQrDecoder } from './decodeQr.ts'

const LONGEST_EDGE_PX = 640
const PAUSE_MS = 100

export type CameraState = 'starting' | 'scanning' | 'insecure' | 'denied' | 'no-camera' | 'error'

const FAILURES: Record<string, CameraState> = {
  NotAllowedError: 'denied',
  SecurityError: 'denied',
  NotFoundError: 'no-camera',
  OverconstrainedError: 'no-camera',
}

type Options = {
  /** Returns true to end the scan. */
  onResult: (text: string) => boolean
  onState: (state: CameraState) => void
  signal: AbortSignal
}

/** Shows the rear camera in a video element, and reads codes from it. Turns the camera off at the end. */
export async function scanWithCamera(
  video: HTMLVideoElement,
  { onResult, onState, signal }: Options,
): Promise<void> {
  if (!isSecureContext) return onState('insecure')
  let stream: MediaStream | undefined
  try {
    stream = await navigator.mediaDevices.getUserMedia({ video: { facingMode: 'environment' }, audio: false })
    // The scanner may have been closed during the prompt. The `finally` block still stops the new
    // stream.
    if (signal.aborted) return
    video.srcObject = stream
    await video.play()
    onState('scanning')
    const decode = createQrDecoder()
    while (!signal.aborted) {
      // Shrinks large frames but never enlarges small ones: the library gets 1920 × 1080 as 640 ×
      // 360, and 320 × 240 unchanged. The system's reader ignores these sizes.
      const scale = Math.min(1, LONGEST_EDGE_PX / Math.max(video.videoWidth, video.videoHeight))
      const text = await decode(
        video,
        Math.round(video.videoWidth * scale),
        Math.round(video.videoHeight * scale),
      ).catch(() => undefined)
      // Checks the signal again, because the scan may have been aborted during decoding.
      if (text && !signal.aborted && onResult(text)) return
      await new Promise((resolve) => setTimeout(resolve, PAUSE_MS))
    }
  } catch (error) {
    if (!signal.aborted) onState(FAILURES[(error as Error).name] ?? 'error')
  } finally {
    for (const track of stream?.getTracks() ?? []) track.stop()
  }
}

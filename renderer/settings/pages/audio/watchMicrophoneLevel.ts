import { openMicrophone, stopTracks } from '../../../composer/voice/microphone.ts'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'

const FFT_SIZE = 1024
/** Amplifies the level, because speech is quiet compared with the maximum. */
const GAIN = 8

/**
 * Reports the level of the selected microphone, from 0 to 1, on each frame until the signal aborts. Resolves
 * once the microphone is active.
 */
export async function watchMicrophoneLevel(
  onLevel: (level: number) => void,
  signal: AbortSignal,
): Promise<void> {
  const context = new AudioContext()
  let stream: MediaStream | undefined
  let frame = 0
  function release(): void {
    cancelAnimationFrame(frame)
    stopTracks(stream)
    ignoreFailure(context.close())
  }
  try {
    stream = await openMicrophone()
    await context.resume()
    if (signal.aborted) return release()
    const analyser = new AnalyserNode(context, { fftSize: FFT_SIZE })
    context.createMediaStreamSource(stream).connect(analyser)
    const samples = new Float32Array(FFT_SIZE)
    const measure = () => {
      analyser.getFloatTimeDomainData(samples)
      let sum = 0
      for (const sample of samples) sum += sample * sample
      onLevel(Math.min(1, GAIN * Math.sqrt(sum / FFT_SIZE)))
      frame = requestAnimationFrame(measure)
    }
    measure()
    signal.addEventListener('abort', release)
  } catch (error) {
    release()
    throw error
  }
}

import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { conditionRecording, rms } from './conditionRecording.ts'
import { openMicrophone, stopTracks } from './microphone.ts'

const FRAME_SAMPLES = 4096
const SPEECH_RMS = 0.01
const PAUSE_MS = 1400

export type DictationRecording = {
  /** Closes the microphone, and returns the audio to transcribe. */
  release: () => Float32Array
}

/**
 * Starts a recording. Calls `onEnd` once: after a pause in speech, at the time limit, or when a call or
 * another program takes over the microphone. Silence before the first word doesn't end the recording.
 */
export async function startCapture(maxSeconds: number, onEnd: () => void): Promise<DictationRecording> {
  if (typeof AudioContext === 'undefined') throw new Error('Voice input requires audio support.')
  const context = new AudioContext()
  let stream: MediaStream | undefined
  function close(): void {
    stopTracks(stream)
    ignoreFailure(context.close())
  }
  try {
    stream = await openMicrophone()
    if (context.state === 'suspended') await context.resume()
    const frames = createFrameCollector(context.sampleRate, maxSeconds)
    const source = context.createMediaStreamSource(stream)
    /* oxlint-disable typescript/no-deprecated -- twelve frames a second aren't worth a worklet */
    const processor = context.createScriptProcessor(FRAME_SAMPLES, 1, 1)
    function stopListening(): void {
      processor.onaudioprocess = context.onstatechange = null
      for (const track of stream!.getTracks()) track.onended = null
    }
    function end(): void {
      stopListening()
      onEnd()
    }
    processor.onaudioprocess = ({ inputBuffer }) => {
      if (frames.add(inputBuffer.getChannelData(0), performance.now()) === 'done') end()
    }
    for (const track of stream.getTracks()) track.onended = end
    // During a call, phones stop all audio of a page, but don't always end the track. End the recording then.
    context.onstatechange = () => context.state !== 'running' && end()
    // An audio node only runs if it is connected to the output. This one's output is silent.
    source.connect(processor).connect(context.destination)
    return {
      release() {
        stopListening()
        /* oxlint-enable typescript/no-deprecated */
        source.disconnect()
        processor.disconnect()
        close()
        return conditionRecording(frames.chunks, context.sampleRate)
      },
    }
  } catch (error) {
    close()
    throw error
  }
}

export function createFrameCollector(rate: number, maxSeconds: number) {
  const chunks: Float32Array[] = []
  let room = Math.floor(rate * maxSeconds)
  let lastSpeechAt: number | undefined
  function add(frame: Float32Array, now: number): 'more' | 'done' {
    chunks.push(frame.slice(0, room)) // Copy the frame, because the browser reuses its buffer.
    room -= frame.length
    if (rms(frame) >= SPEECH_RMS) lastSpeechAt = now
    return room <= 0 || (lastSpeechAt !== undefined && now - lastSpeechAt >= PAUSE_MS) ? 'done' : 'more'
  }
  return { chunks, add }
}

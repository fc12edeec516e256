/**
 * Joins the chunks of a recording, cuts the silence off both ends, rejects what is too short or
 * too quiet, and resamples the rest to 16 kHz. Trimming comes before the check, so that long
 * silence around a word counts neither for its length nor for its loudness.
 */
export const SPEECH_SAMPLE_RATE = 16_000

const WINDOW_SECONDS = 0.02
const MARGIN_SECONDS = 0.15
const VOICED_RMS = 0.003

/** Converts a recording to the format of speech models. Returns an empty array if it has no usable speech. */
export function conditionRecording(chunks: readonly Float32Array[], rate: number): Float32Array {
  const samples = trimSilence(concatenateChunks(chunks), rate)
  if (!hasUsableSpeech(samples, rate)) return new Float32Array()
  return rate === SPEECH_SAMPLE_RATE ? samples : resampleLinear(samples, rate, SPEECH_SAMPLE_RATE)
}

/**
 * NaN for an empty array, so callers must rule that out first.
 */
export function rms(samples: Float32Array): number {
  let sum = 0
  for (const sample of samples) sum += sample * sample
  return Math.sqrt(sum / samples.length)
}

function concatenateChunks(chunks: readonly Float32Array[]): Float32Array {
  const all = new Float32Array(chunks.reduce((length, chunk) => length + chunk.length, 0))
  let offset = 0
  for (const chunk of chunks) {
    all.set(chunk, offset)
    offset += chunk.length
  }
  return all
}

/**
 * Keeps everything between the first and the last window that reach `VOICED_RMS`, pauses included,
 * plus a margin on both sides. At 48,000 Hz, a window has 960 samples and the margin 7,200.
 */
function trimSilence(samples: Float32Array, rate: number): Float32Array {
  const size = Math.max(1, Math.round(rate * WINDOW_SECONDS))
  const margin = Math.round(rate * MARGIN_SECONDS)
  let start: number | undefined
  let end = 0
  for (let at = 0; at < samples.length; at += size) {
    if (rms(samples.subarray(at, at + size)) < VOICED_RMS) continue
    start ??= at
    end = at + size
  }
  return start === undefined ? new Float32Array() : samples.slice(Math.max(0, start - margin), end + margin)
}

function hasUsableSpeech(samples: Float32Array, rate: number): boolean {
  return (
    samples.length >= rate / 4 && samples.some((sample) => Math.abs(sample) >= 0.01) && rms(samples) >= 0.001
  )
}

/**
 * Interpolates between the two nearest samples. From 24,000 Hz, the ratio is 1.5, so index 1 lies
 * halfway between samples 1 and 2.
 */
function resampleLinear(samples: Float32Array, from: number, to: number): Float32Array {
  const ratio = from / to
  return new Float32Array(Math.max(1, Math.round(samples.length / ratio))).map((_, index) => {
    const before = Math.floor(index * ratio)
    const a = samples[before] ?? 0
    return a + ((samples[before + 1] ?? a) - a) * (index * ratio - before)
  })
}

import { HEX_VOICE_MAX_UPLOAD_BYTES, HEX_VOICE_SAMPLE_RATE } from '../../contracts/records/hosts/hexVoice.ts'
import { clamp } from '../../frame/util/clamp.ts'
import { HexVoiceError } from './hexVoiceError.ts'

const HEADER_BYTES = 44

/** Encodes the samples as a WAV file with one channel and 16 bits per sample. */
export function encodeDictationWav(samples: Float32Array): Uint8Array {
  const size = HEADER_BYTES + samples.length * 2
  if (samples.length === 0 || size > HEX_VOICE_MAX_UPLOAD_BYTES || !samples.every(Number.isFinite))
    throw new HexVoiceError('invalid_request')
  const bytes = new Uint8Array(size)
  const view = new DataView(bytes.buffer)
  const write = (offset: number, text: string) => bytes.set(new TextEncoder().encode(text), offset)
  write(0, 'RIFF')
  view.setUint32(4, size - 8, true)
  write(8, 'WAVEfmt ')
  view.setUint32(16, 16, true) // The size of the format block.
  view.setUint16(20, 1, true) // PCM.
  view.setUint16(22, 1, true) // The number of channels.
  view.setUint32(24, HEX_VOICE_SAMPLE_RATE, true)
  view.setUint32(28, HEX_VOICE_SAMPLE_RATE * 2, true)
  view.setUint16(32, 2, true) // Bytes per sample, followed by bits per sample.
  view.setUint16(34, 16, true)
  write(36, 'data')
  view.setUint32(40, size - HEADER_BYTES, true)
  samples.forEach((sample, index) => {
    const value = clamp(sample, { min: -1, max: 1 })
    view.setInt16(HEADER_BYTES + index * 2, Math.round(value * (value < 0 ? 32_768 : 32_767)), true)
  })
  return bytes
}

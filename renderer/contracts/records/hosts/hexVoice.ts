/*
 * Defines the messages with which a client drives speech transcription on a host, and the audio
 * limits that both sides share. Requests are told apart by `action`, results by `kind`. A
 * recording travels as `append` requests that carry base64 chunks with their offsets, under the
 * `id` that `begin` also takes. The job, preparation and error schemas are building blocks of the
 * result union, so a change to one of them changes what clients accept.
 */
import * as z from 'zod'
import { flag, lazy, nonEmpty, text, textUnits } from '../../kit.ts'

/* The speech engine that a host may run for its clients. */

export const HEX_VOICE_SAMPLE_RATE = 16_000
/** Maximum size of one chunk of audio. Each call sends one chunk as base64. */
export const HEX_VOICE_MAX_CHUNK_BYTES = 196_608
/**
 * Counted on top of the samples, so that a recording of the full 300 seconds still fits: 44 + 300
 * * 16,000 * 2 = 9,600,044 bytes.
 */
const WAV_HEADER_BYTES = 44
const MAX_SECONDS = 300
/** Maximum size of one recording, a WAV file of 16-bit mono samples. */
export const HEX_VOICE_MAX_UPLOAD_BYTES = WAV_HEADER_BYTES + MAX_SECONDS * HEX_VOICE_SAMPLE_RATE * 2

/**
 * A closed list: a result or preparation with a code that isn't listed here fails to parse as a
 * whole.
 */
export const HexVoiceErrorCodeSchema = lazy(() =>
  z.enum([
    'unavailable',
    'busy',
    'invalid_request',
    'not_ready',
    'failed',
    'cancelled',
    'timeout',
    'disconnected',
    'incompatible',
    'unsupported',
    'download_failed',
    'integrity',
    'permission_denied',
  ]),
)
export type HexVoiceErrorCode = z.infer<typeof HexVoiceErrorCodeSchema>

const id = lazy(() => z.uuid())
const model = lazy(() => textUnits(1, 128))
const language = lazy(() => textUnits(1, 32))
/**
 * Already optional, so the objects that use it accept a missing value, but not null.
 */
const progress = lazy(() => z.number().min(0).max(100).optional())

export const HexVoiceRequestSchema = lazy(() => {
  const job = { id, model, language }
  // Actions that take the same fields share one member. The 196,608 bytes of a chunk are divisible
  // by 3, so a full chunk encodes to exactly 262,144 characters without padding.
  return z.discriminatedUnion('action', [
    z.object({ action: z.enum(['setup', 'install', 'cancel_install', 'remove_engine']) }),
    z.object({ action: z.literal('list'), language }),
    z.object({ action: z.enum(['prepare', 'begin']), ...job }),
    z.object({
      action: z.literal('append'),
      id,
      offset: z.int().min(0).max(HEX_VOICE_MAX_UPLOAD_BYTES),
      audioBase64: textUnits(4, (HEX_VOICE_MAX_CHUNK_BYTES / 3) * 4).refine(
        isCanonicalBase64,
        'must be padded base64',
      ),
    }),
    z.object({ action: z.enum(['finish', 'status', 'wait', 'cancel']), id }),
  ])
})
export type HexVoiceRequest = z.infer<typeof HexVoiceRequestSchema>

function isCanonicalBase64(value: string): boolean {
  // The pattern alone would accept unpadded text, so the length is checked too: `QUI=` passes,
  // `QUI` doesn't. The URL-safe characters `-` and `_` are refused.
  return value.length % 4 === 0 && /^[A-Za-z0-9+/]+={0,2}$/.test(value)
}

export const HexVoicePreparationSchema = lazy(() =>
  z.object({
    id,
    model,
    language,
    phase: z.enum(['preparing', 'done', 'error']),
    progress,
    error: HexVoiceErrorCodeSchema.optional(),
  }),
)
export type HexVoicePreparation = z.infer<typeof HexVoicePreparationSchema>

export const HexVoiceSetupSchema = lazy(() =>
  z.object({
    hostName: text,
    platform: text,
    arch: text,
    engine: z.object({
      state: z.enum(['missing', 'installed', 'installing', 'unsupported', 'error']),
      source: z.enum(['managed', 'external']).nullable(),
      version: text.nullable(),
      availableVersion: text,
      downloadBytes: z.number().nullable(),
      progress,
      error: HexVoiceErrorCodeSchema.optional(),
    }),
    preparation: HexVoicePreparationSchema.nullable(),
  }),
)
export type HexVoiceSetup = z.infer<typeof HexVoiceSetupSchema>

export const HexVoiceModelSchema = lazy(() =>
  z.object({
    id: nonEmpty,
    name: text,
    installed: flag,
    verified: flag,
    downloadBytes: z.number().nullable(),
    languages: z.array(text),
    supportsLanguageDetection: flag,
  }),
)
export type HexVoiceModel = z.infer<typeof HexVoiceModelSchema>

/**
 * No phase stands for failure or cancellation, because the result union has separate kinds for
 * these.
 */
export const HexVoiceJobSchema = lazy(() =>
  z.object({
    id,
    phase: z.enum(['uploading', 'preparing', 'loading', 'transcribing', 'done']),
    progress,
    transcript: text.optional(),
    /**
     * Set if the host supports `wait` requests, which return when this transcription has progressed. The
     * client then doesn't need to poll.
     */
    supportsWait: z.literal(true).optional(),
  }),
)
export type HexVoiceJob = z.infer<typeof HexVoiceJobSchema>

export const HexVoiceResultSchema = lazy(() =>
  z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('setup'), setup: HexVoiceSetupSchema }),
    z.object({ kind: z.literal('catalog'), models: z.array(HexVoiceModelSchema) }),
    z.object({ kind: z.literal('job'), job: HexVoiceJobSchema }),
    z.object({ kind: z.literal('cancelled') }),
    z.object({ kind: z.literal('error'), code: HexVoiceErrorCodeSchema }),
  ]),
)
export type HexVoiceResult = z.infer<typeof HexVoiceResultSchema>

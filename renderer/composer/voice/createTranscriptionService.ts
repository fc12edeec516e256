/*
 * Answers the requests of the transcription worker: it loads a speech model, runs it and posts
 * replies. A warm-up only loads the model; a transcription then finds the load in `loads`, even if
 * it is still in progress. Models are tried on WebGPU first, if the options ask for it, and
 * without it after a failure. Partial texts, results and errors carry the `id` of their request.
 */
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'

export type TranscriptionOptions = { language: string; model: 'tiny' | 'base'; useWebGpu: boolean }

export type TranscriptionProgress = Pick<TranscriptionOptions, 'language' | 'model'> & {
  phase: 'download' | 'ready'
  progress?: number
}

export type TranscriptionRequest =
  | { type: 'warmup'; options: TranscriptionOptions }
  | { type: 'transcribe'; id: number; samples: Float32Array; options: TranscriptionOptions; stream: boolean }

export type TranscriptionReply =
  | { type: 'progress'; progress: TranscriptionProgress }
  | { type: 'partial' | 'result'; id: number; text: string }
  | { type: 'error'; id: number; error: string; isOffline: boolean }

export type CallOptions = {
  language?: string
  task?: 'transcribe'
  chunk_length_s?: number
  stride_length_s?: number
}
export type Transcriber = (
  samples: Float32Array,
  call: CallOptions,
  onPiece?: (piece: string) => void,
) => Promise<string>
export type LoadModel = (
  modelId: string,
  device: 'webgpu' | undefined,
  onReport: (report: { status: string; progress?: number }) => void,
) => Promise<Transcriber>

/** Longer recordings are transcribed in parts. 29 seconds, because the model processes 30 at a time. */
const ONE_WINDOW_SAMPLES = 464_000

/** Handles the messages of the transcription worker. Never rejects. */
export function createTranscriptionService(loadModel: LoadModel, post: (reply: TranscriptionReply) => void) {
  const loads = new Map<string, Promise<Transcriber>>()
  const failedOnGpu = new Set<string>()

  function createTranscriber({ language, model }: TranscriptionOptions, modelId: string, device?: 'webgpu') {
    const key = `${modelId}:${device}`
    const load =
      loads.get(key) ??
      loadModel(modelId, device, ({ status, progress }) => {
        // Other statuses give `false` and aren't posted.
        const phase =
          status === 'ready' ? 'ready' : ['download', 'progress_total'].includes(status) && 'download'
        if (phase) post({ type: 'progress', progress: { language, model, phase, progress } })
      }).catch((error: unknown) => {
        // A failed load must not be reused, or each later request would fail with it. The handler
        // runs asynchronously, after `loads.set` below.
        loads.delete(key)
        throw error
      })
    loads.set(key, load)
    return load
  }

  async function loadTranscriber(options: TranscriptionOptions): Promise<Transcriber> {
    // For the base model, English gives `whisper-base.en` and any other language `whisper-base`.
    const modelId = `onnx-community/whisper-${options.model}${options.language === 'en' ? '.en' : ''}`
    if (options.useWebGpu && !failedOnGpu.has(modelId)) {
      // The handler returns undefined, which leads to the load without WebGPU below. The model is
      // remembered, so later requests skip the attempt.
      const onGpu = await createTranscriber(options, modelId, 'webgpu').catch(
        () => void failedOnGpu.add(modelId),
      )
      if (onGpu) return onGpu
    }
    return createTranscriber(options, modelId)
  }

  return async (request: TranscriptionRequest): Promise<void> => {
    // Ignore errors here: the model is loaded again for the first transcription, which reports them.
    if (request.type === 'warmup') return ignoreFailure(loadTranscriber(request.options))
    const { id, samples, options, stream } = request
    let soFar = ''
    // Each partial reply has the whole text so far, so it can replace the one before.
    function tellPiece(piece: string): void {
      soFar += piece
      if (soFar.trim()) post({ type: 'partial', id, text: soFar.trim() })
    }
    // Separates a failed load from an error while transcribing: a TypeError counts as offline only
    // before the model is loaded.
    let isLoaded = false
    try {
      const transcribe = await loadTranscriber(options)
      isLoaded = true
      const text = await transcribe(
        samples,
        transcriptionCallOptions(options, samples.length),
        stream ? tellPiece : undefined,
      )
      post({ type: 'result', id, text })
    } catch (error) {
      // Browsers throw a TypeError if a server can't be reached. Its message differs between browsers.
      const isOffline = !isLoaded && error instanceof TypeError
      post({ type: 'error', id, error: error instanceof Error ? error.message : String(error), isOffline })
    }
  }
}

/**
 * English-only models take no language or task. At 16,000 samples a second, 20 seconds are 320,000
 * samples and need no splitting; 60 seconds are 960,000 and are split into parts of 30 seconds
 * with a stride of 5.
 */
function transcriptionCallOptions({ language }: TranscriptionOptions, sampleCount: number): CallOptions {
  return {
    ...(language !== 'en' && { language, task: 'transcribe' }),
    ...(sampleCount > ONE_WINDOW_SAMPLES && { chunk_length_s: 30, stride_length_s: 5 }),
  }
}

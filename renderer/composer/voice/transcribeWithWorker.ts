/*
 * Sends recordings to a worker for transcription and matches its replies to the waiting callers by
 * id. The worker starts on first use, whether by a warm-up or a recording, and is then shared.
 * Progress belongs to no single request, so it goes to a separate set of listeners.
 */
import { t } from '../../frame/text/t.ts'
import type {
  TranscriptionOptions,
  TranscriptionProgress,
  TranscriptionReply,
  TranscriptionRequest,
} from './createTranscriptionService.ts'

type Pending = {
  resolve: (text: string) => void
  reject: (error: Error) => void
  onPartial?: (text: string) => void
}

const pending = new Map<number, Pending>()
const progressListeners = new Set<(progress: TranscriptionProgress) => void>()
let worker: Worker | undefined
let nextId = 0

/** Transfers the samples to the worker, so the caller can't use them afterwards. */
export function transcribeWithWorker(
  samples: Float32Array,
  options: TranscriptionOptions,
  onPartial?: (text: string) => void,
): Promise<string> {
  const id = nextId++
  // An error thrown in here, such as missing worker support, rejects the promise, and the entry in
  // the map is still removed.
  return new Promise<string>((resolve, reject) => {
    pending.set(id, { resolve, reject, onPartial })
    const request: TranscriptionRequest = {
      type: 'transcribe',
      id,
      samples,
      options,
      stream: onPartial !== undefined,
    }
    // Transferring the buffer avoids copying the audio, but detaches it from the samples on this
    // side.
    getTranscriptionWorker().postMessage(request, [samples.buffer])
  }).finally(() => pending.delete(id))
}

/** Loads the model in advance, while the user speaks. */
export function warmUpTranscription(options: TranscriptionOptions): void {
  try {
    getTranscriptionWorker().postMessage({ type: 'warmup', options } satisfies TranscriptionRequest)
  } catch {
    // Ignore the error, because the transcription will fail for the same reason, and show it.
  }
}

export function subscribeTranscriptionProgress(
  listener: (progress: TranscriptionProgress) => void,
): () => void {
  progressListeners.add(listener)
  return () => void progressListeners.delete(listener)
}

function getTranscriptionWorker(): Worker {
  if (worker) return worker
  if (typeof Worker === 'undefined') throw new Error('Voice input requires worker support.')
  worker = new Worker(new URL('./voiceTranscriptionWorker.ts', import.meta.url), { type: 'module' })
  worker.addEventListener('message', ({ data }: MessageEvent<TranscriptionReply>) => takeReply(data))
  worker.addEventListener('error', ({ message }) => {
    // A worker's error event doesn't say which request caused it, so all waiting requests fail.
    for (const { reject } of pending.values())
      reject(new Error(message || 'Voice transcription worker failed.'))
    worker?.terminate()
    // Forgetting the worker lets the next request start a fresh one.
    worker = undefined
  })
  return worker
}

function takeReply(reply: TranscriptionReply): void {
  if (reply.type === 'progress') return progressListeners.forEach((listener) => listener(reply.progress))
  // Undefined once the request has settled, for example after a worker error. The optional calls
  // below then drop the reply.
  const request = pending.get(reply.id)
  if (reply.type === 'error') request?.reject(new Error(reply.isOffline ? offlineMessage() : reply.error))
  else if (reply.type === 'partial') request?.onPartial?.(reply.text)
  else request?.resolve(reply.text)
}

const offlineMessage = () =>
  t("The speech model can't be downloaded. Check your internet connection and try again.")

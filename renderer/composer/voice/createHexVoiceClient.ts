/*
 * Sends a recording to the host's speech engine and returns its text. `begin` may open a job
 * before the recording; `transcribe` takes that job over or opens one, uploads the audio in
 * pieces, finishes it and asks until the job is done. `pending` holds a job that is open but not
 * yet taken over, and `cancel` acts only on that one. Requests go through `send`, which by default
 * uses the local bridge or the remote client, and replies are checked against a schema.
 */
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import {
  HEX_VOICE_MAX_CHUNK_BYTES,
  type HexVoiceJob,
  type HexVoiceRequest,
  type HexVoiceResult,
  HexVoiceResultSchema,
} from '../../contracts/records/hosts/hexVoice.ts'
import { getRemoteBridgeClient } from '../../remote/browserClient/boundHost.ts'
import { callHost } from '../../runtime/bridge.ts'
import { isHostConnectionError, RemoteRequestError } from '../../runtime/client/errors.ts'
import { isRemoteHttpWebsocketTransport } from '../../runtime/clientRuntime.ts'
import { encodeDictationWav } from './encodeDictationWav.ts'
import { HexVoiceError } from './hexVoiceError.ts'

/**
 * This limit and the next cover a whole operation, not a single request.
 */
const BEGIN_LIMIT_MS = 20_000
const JOB_LIMIT_MS = 240_000
const POLL_MS = 400

export type HexVoiceClient = ReturnType<typeof createHexVoiceClient>
type Send = (request: HexVoiceRequest) => Promise<unknown>
type JobOptions = {
  model: string
  language: string
  signal: AbortSignal
  onProgress?: (job: HexVoiceJob) => void
}

/** Transcribes with the host's speech engine. All errors are a `HexVoiceError`. */
export function createHexVoiceClient(send: Send = createHexVoiceCaller()) {
  /**
   * A transcription job that is started before the recording, so that the engine can load its model while the
   * user speaks.
   */
  let pending: { id: string; model: string; language: string } | undefined

  // A reply that doesn't fit the schema counts as an incompatible host, an error reply passes on
  // its code, and a valid reply of another kind is a failure. That last check is what justifies
  // the cast.
  async function call<Kind extends HexVoiceResult['kind']>(kind: Kind, request: HexVoiceRequest) {
    const result = HexVoiceResultSchema.safeParse(await send(request)).data
    if (!result) throw new HexVoiceError('incompatible')
    if (result.kind === 'error') throw new HexVoiceError(result.code)
    if (result.kind !== kind) throw new HexVoiceError('failed')
    return result as Extract<HexVoiceResult, { kind: Kind }>
  }
  async function callJob(request: HexVoiceRequest & { id: string }): Promise<HexVoiceJob> {
    const { job } = await call('job', request)
    if (job.id !== request.id) throw new HexVoiceError('failed')
    return job
  }
  const setup = (action: 'setup' | 'install' | 'cancel_install' | 'remove_engine') => async () =>
    (await call('setup', { action })).setup
  const cancelJob = (id: string) => ignoreFailure(send({ action: 'cancel', id }))

  function cancel(): void {
    if (pending) cancelJob(pending.id)
    pending = undefined
  }

  async function begin({ model, language, signal }: JobOptions): Promise<void> {
    const within = limit(signal, BEGIN_LIMIT_MS)
    cancel()
    // Compared by identity below to tell whether another `begin` or a `cancel` came in between.
    const own = (pending = { id: crypto.randomUUID(), model, language })
    const start = async () => {
      const job = await callJob({ action: 'begin', ...own })
      // If `pending` has changed, the job was cancelled while the host was starting it. Cancel it again,
      // because the host may not have known it yet.
      if (pending === own) return job
      cancelJob(own.id)
      throw new HexVoiceError('cancelled')
    }
    try {
      // A host that doesn't support `wait` requests can't keep a job open while the user speaks. Cancel the
      // job then, because it was started before the recording.
      if (!(await within(start)).supportsWait) cancel()
    } catch (error) {
      // After a timeout, the host may still be starting the job, so cancel it. If `pending` has
      // changed, the job was cancelled already.
      if (pending === own) cancel()
      throw error
    }
  }

  async function transcribe(
    samples: Float32Array,
    { model, language, signal, onProgress }: JobOptions,
  ): Promise<string> {
    const begun = pending
    // From here on, `cancel` can't reach the job; the abort signal and the `finally` block end it.
    pending = undefined
    const id = begun?.id ?? crypto.randomUUID()
    const within = limit(signal, JOB_LIMIT_MS)
    const step = (request: HexVoiceRequest & { id: string }) => within(() => callJob(request))
    let isKnownToHost = begun !== undefined
    try {
      if (begun && (begun.model !== model || begun.language !== language))
        throw new HexVoiceError('invalid_request')
      const wav = encodeDictationWav(samples)
      // Set before the request: if that fails or times out, the host may know the job all the
      // same.
      isKnownToHost = true
      const first = begun
        ? ({ id, phase: 'uploading' } as const)
        : await step({ action: 'begin', id, model, language })
      onProgress?.(first)
      // With a limit of 1,000 bytes, a file of 2,500 would be sent from offsets 0, 1,000 and 2,000
      // and report 40, 80 and 100 percent.
      for (let offset = 0; offset < wav.length; offset += HEX_VOICE_MAX_CHUNK_BYTES) {
        const piece = wav.subarray(offset, offset + HEX_VOICE_MAX_CHUNK_BYTES)
        await step({
          action: 'append',
          id,
          offset,
          audioBase64: btoa(Array.from(piece, (byte) => String.fromCharCode(byte)).join('')),
        })
        onProgress?.({ id, phase: 'uploading', progress: ((offset + piece.length) / wav.length) * 100 })
      }
      let job = await step({ action: 'finish', id })
      // Reports the reply to `finish`, then each later one, including the last. With
      // `supportsWait`, the next request follows at once; other hosts are asked again after a
      // pause, which an abort cuts short.
      for (onProgress?.(job); job.phase !== 'done'; onProgress?.(job)) {
        if (!job.supportsWait) await within(() => new Promise((resolve) => setTimeout(resolve, POLL_MS)))
        job = await step({ action: job.supportsWait ? 'wait' : 'status', id })
      }
      return job.transcript ?? ''
    } finally {
      // Also runs after success. It isn't awaited, so the result doesn't have to wait for the
      // host's reply.
      if (isKnownToHost) cancelJob(id)
    }
  }

  return {
    begin,
    transcribe,
    cancel,
    setup: setup('setup'),
    install: setup('install'),
    cancelInstall: setup('cancel_install'),
    removeEngine: setup('remove_engine'),
    list: async (language: string) => (await call('catalog', { action: 'list', language })).models,
    async prepare(model: string, language: string): Promise<void> {
      await callJob({ action: 'prepare', id: crypto.randomUUID(), model, language })
    },
    // Unlike `cancelJob`, waits for the reply and passes on errors.
    async cancelPreparation(id: string): Promise<void> {
      await call('cancelled', { action: 'cancel', id })
    },
  }
}

/**
 * Returns a function that runs one step of a longer operation. The step's promise rejects as soon as the
 * caller aborts or the time for the whole operation is over.
 */
function limit(caller: AbortSignal, ms: number) {
  const signal = AbortSignal.any([caller, AbortSignal.timeout(ms)])
  return <Result>(step: () => Promise<Result>) =>
    new Promise<Result>((resolve, reject) => {
      const fail = () => reject(new HexVoiceError(caller.aborted ? 'cancelled' : 'timeout'))
      // A signal that has already aborted fires no further event, so without this check the step
      // would still run.
      if (signal.aborted) return fail()
      signal.addEventListener('abort', fail)
      void step()
        .then(resolve, reject)
        .finally(() => signal.removeEventListener('abort', fail))
    })
}

/**
 * A missing remote client is reported on each request, not here, so that creating the caller
 * doesn't fail because of it.
 */
function createHexVoiceCaller(): Send {
  if (!isRemoteHttpWebsocketTransport()) {
    return (request) =>
      callHost('hexVoice', request).catch(() => Promise.reject(new HexVoiceError('unavailable')))
  }
  const client = getRemoteBridgeClient()
  return async (request) => {
    if (!client) throw new HexVoiceError('disconnected')
    return client
      .callRemoteProcedure('hexVoice', request)
      .catch((error: unknown) => Promise.reject(classifyHexVoiceFailure(error)))
  }
}

/**
 * A host that doesn't know the procedure counts as incompatible. It is recognised by status 404,
 * by the error code or by the message; one of them is enough.
 */
function classifyHexVoiceFailure(error: unknown): HexVoiceError {
  const isUnknown =
    error instanceof RemoteRequestError &&
    (error.status === 404 ||
      error.code === 'procedure_not_found' ||
      /unknown (remote )?procedure|procedure.*not found/i.test(error.message))
  return new HexVoiceError(
    isUnknown ? 'incompatible' : isHostConnectionError(error) ? 'disconnected' : 'failed',
  )
}

/*
 * Runs a dictation from the press of the button to the text: it captures the microphone, then
 * transcribes with the host's engine or a worker, as the settings say. The status goes from idle
 * through starting and recording to transcribing and back. Each start and each transcription gets
 * its own abort signal, which it checks after waiting, so that a cancelled one no longer sets the
 * status. A failed recording is kept for a retry. If the button is unmounted, the recording can
 * pass to the composer that replaces it through `leftRecordings`, which all dictations share.
 */
import { createStore } from 'zustand'
import type { HexVoiceJob } from '../../contracts/records/hosts/hexVoice.ts'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { recordFeatureSignal } from '../../frame/telemetry/useFeatureUsageStore.ts'
import { t } from '../../frame/text/t.ts'
import { closeAfterLeavingThread } from '../../frame/toast/showFailure.ts'
import { clearSubjectFailure, showSubjectFailure } from '../../frame/toast/subjectFailure.ts'
import { createHexVoiceClient, type HexVoiceClient } from './createHexVoiceClient.ts'
import type { TranscriptionOptions, TranscriptionProgress } from './createTranscriptionService.ts'
import { HexVoiceError } from './hexVoiceError.ts'
import { MICROPHONE, microphoneErrorMessage, showMicrophoneError } from './microphone.ts'
import { type DictationRecording, startCapture } from './startCapture.ts'
import {
  subscribeTranscriptionProgress,
  transcribeWithWorker,
  warmUpTranscription,
} from './transcribeWithWorker.ts'

export const HOST_RECORDING_LIMIT_SECONDS = 300
const RETRY_KEPT_MS = 120_000

export type DictationFailure = { message: string; canRetry: boolean }
export type DictationState = {
  status: 'idle' | 'starting' | 'recording' | 'transcribing'
  /**
   * Whether the last dictation used the host's speech engine. Only that one has a time limit and can be
   * cancelled.
   */
  usesHost: boolean
  elapsedSeconds: number
  failure?: DictationFailure | undefined
  modelLoad?: TranscriptionProgress | undefined
  job?: HexVoiceJob | undefined
}

export type TranscriptListener = {
  onTranscript: (text: string) => void
  onTranscriptPreview: (text: string) => void
  onTranscriptCancel: () => void
  /**
   * Called instead of the other callbacks after the button was unmounted. If it isn't set, unmounting the
   * button ends the dictation.
   */
  onLateTranscript?: (text: string) => void
  /**
   * Returns the key of the composer that replaces this one when it is unmounted. If the transcription fails,
   * the replacing composer offers to retry it.
   */
  successorComposerKey?: () => string
}

/** The settings when the dictation was started. */
type DictationOptions = { local: TranscriptionOptions; hexModel: string; host: HexVoiceClient | undefined }

type KeptRecording = { samples: Float32Array; options: DictationOptions; message: string }

/** Failed recordings of unmounted buttons, keyed by the composer that takes them over. */
const leftRecordings = createStore<Record<string, KeptRecording>>()(() => ({}))

/**
 * Replaces an earlier recording under the same key. The earlier timeout then finds another object
 * and leaves the newer one alone, which has a timeout of its own.
 */
function leaveRecording(key: string, recording: KeptRecording): void {
  leftRecordings.setState({ [key]: recording })
  setTimeout(() => {
    if (leftRecordings.getState()[key] === recording) takeRecording(key)
  }, RETRY_KEPT_MS)
}

/**
 * Removes the recording before returning it, so only one composer gets it. The state has to be
 * replaced (`true`), because merging would keep the removed key.
 */
function takeRecording(key: string): KeptRecording | undefined {
  const { [key]: recording, ...others } = leftRecordings.getState()
  if (recording) leftRecordings.setState(others, true)
  return recording
}

/** The dictation of one button. Only one recording runs at a time. */
export function createDictation(listener: TranscriptListener) {
  const store = createStore<DictationState>()(() => ({ status: 'idle', usesHost: false, elapsedSeconds: 0 }))
  const set = (state: Partial<DictationState>) => store.setState(state)
  let running = new AbortController()
  let options: DictationOptions | undefined
  let recording: DictationRecording | undefined
  let kept: KeptRecording | undefined
  /** Counts the seconds of a recording, or removes a failed recording after some time. */
  let timer: ReturnType<typeof setInterval> | undefined
  let isLeft = false

  async function start(): Promise<void> {
    recordFeatureSignal('command:composer.start-dictation')
    if (!('mediaDevices' in navigator)) {
      return void showSubjectFailure(
        MICROPHONE,
        t(
          isSecureContext
            ? "Microphone input isn't supported here."
            : 'The microphone needs a secure (HTTPS) page.',
        ),
      )
    }
    const {
      transcriptionBackend,
      transcriptionLanguage: language,
      transcriptionModel: model,
      useWebGpu,
      hexModel,
    } = useSharedSettingsStore.getState().audio
    const host = transcriptionBackend === 'hex' ? createHexVoiceClient() : undefined
    options = { local: { language, model, useWebGpu }, hexModel, host }
    // Keeps its own signal, because `running` may belong to a later run when the waiting below
    // ends.
    const { signal } = (running = new AbortController())
    dropFailure()
    clearSubjectFailure(MICROPHONE)
    set({ status: 'starting', usesHost: host !== undefined, elapsedSeconds: 0, modelLoad: undefined })
    listener.onTranscriptCancel()
    try {
      // The host starts its job first, so that a failure shows before the microphone is opened.
      await host?.begin({ model: hexModel, language, signal })
      const capture = await startCapture(host ? HOST_RECORDING_LIMIT_SECONDS : Infinity, stop)
      // If `abort` ran while the microphone was starting, it found no recording to release.
      // Release the capture here, or the microphone stays open.
      if (signal.aborted) return void capture.release()
      recording = capture
      // Measures from the start instead of counting ticks, because timers can be late.
      const startedAt = performance.now()
      timer = setInterval(
        () => set({ elapsedSeconds: Math.floor((performance.now() - startedAt) / 1000) }),
        1000,
      )
      set({ status: 'recording' })
      if (!host) warmUpTranscription(options.local)
    } catch (error) {
      host?.cancel()
      if (signal.aborted) return
      set({ status: 'idle' })
      if (error instanceof HexVoiceError) set({ failure: { message: error.message, canRetry: false } })
      else showMicrophoneError(error)
    }
  }

  // Returns the samples once. A second call finds no recording and returns undefined, so calling
  // `stop` twice starts only one transcription.
  function release(): Float32Array | undefined {
    clearInterval(timer)
    const samples = recording?.release()
    recording = undefined
    return samples
  }

  function stop(): void {
    const samples = release()
    if (samples && options) void transcribe(samples, options)
  }

  // Serves both new and retried recordings, hence `chosen` instead of the current `options`. An
  // empty recording skips the engine and ends like one without recognised text. While the button
  // is mounted, both that and a failure end with `onTranscriptCancel`; a result returns before it.
  async function transcribe(samples: Float32Array, chosen: DictationOptions): Promise<void> {
    const { local, hexModel, host } = chosen
    const { signal } = (running = new AbortController())
    const run = () =>
      host
        ? host.transcribe(samples, {
            model: hexModel,
            language: local.language,
            signal,
            onProgress: (job) => set({ job }),
          })
        : transcribeWithWorker(
            // Pass a copy: the worker takes ownership of its buffer, and the recording is needed for a retry.
            samples.slice(),
            local,
            (text) => signal.aborted || isLeft || listener.onTranscriptPreview(text),
          )
    set({ status: 'transcribing', usesHost: host !== undefined, job: undefined })
    try {
      const text = samples.length > 0 ? (await run()).trim() : ''
      if (signal.aborted) return
      set({ status: 'idle' })
      if (text) return isLeft ? listener.onLateTranscript?.(text) : listener.onTranscript(text)
      // An empty recording never reached `host.transcribe`, so the job from `begin` is still
      // pending and has to be cancelled. Otherwise, this does nothing.
      host?.cancel()
      if (isLeft) return
      closeAfterLeavingThread(showSubjectFailure(MICROPHONE, t('No speech was recognised.')))
    } catch (error) {
      if (signal.aborted) return
      const failed = { samples, options: chosen, message: microphoneErrorMessage(error) }
      // Without a mounted button, the failure is shown as a message and the recording waits for
      // the successor.
      if (isLeft) {
        showSubjectFailure(MICROPHONE, failed.message)
        const key = listener.successorComposerKey?.()
        return key === undefined ? undefined : leaveRecording(key, failed)
      }
      keep(failed)
    }
    listener.onTranscriptCancel()
  }

  function keep(failed: KeptRecording): void {
    kept = failed
    set({ status: 'idle', failure: { message: failed.message, canRetry: true } })
    // Fires only once, because `dropFailure` clears the interval.
    timer = setInterval(dropFailure, RETRY_KEPT_MS)
  }

  // Runs on mounting and on each change of `leftRecordings`. Takes a recording only when idle
  // without a failure of its own, which it would overwrite. Taking one changes `leftRecordings`
  // and so calls this again, but then the key is gone and nothing happens.
  function takeBack(): void {
    const { status, failure } = store.getState()
    const key = status === 'idle' && !failure ? listener.successorComposerKey?.() : undefined
    const failed = key === undefined ? undefined : takeRecording(key)
    if (!failed) return
    clearSubjectFailure(MICROPHONE)
    keep(failed)
  }

  function dropFailure(): void {
    clearInterval(timer)
    kept = undefined
    set({ failure: undefined })
  }

  // Aborts the signal first, so that whatever is still waiting ends at its check. Also drops a
  // kept recording.
  function abort(): void {
    running.abort()
    options?.host?.cancel()
    release()
    dropFailure()
    set({ status: 'idle' })
  }

  /**
   * Ends the dictation when its button is unmounted. With an `onLateTranscript`, what was said until then is
   * still transcribed.
   */
  function leave(): void {
    const { status } = store.getState()
    const isHeard = status === 'recording' || status === 'transcribing'
    const key = listener.successorComposerKey?.()
    // Hand the recording over before `abort` drops it.
    if (kept && key !== undefined) leaveRecording(key, kept)
    // While starting, nothing has been recorded yet, so the dictation ends even with an
    // `onLateTranscript`.
    if (!isHeard || !listener.onLateTranscript) return abort()
    isLeft = true
    if (status === 'recording') stop()
  }

  return {
    store,
    dropFailure,
    setListener(latest: TranscriptListener): void {
      listener = latest
    },
    // Starts when idle, stops and transcribes when recording, and cancels in the other statuses.
    press(): void {
      const { status } = store.getState()
      if (status === 'idle') return void start()
      if (status === 'recording') return stop()
      abort()
      listener.onTranscriptCancel()
    },
    retry(): void {
      // Read it first, because `dropFailure` clears it.
      const failed = kept
      dropFailure()
      if (!failed) return
      // The recording may come from another button. `abort` and the progress filter need the
      // options it was made with.
      options = failed.options
      void transcribe(failed.samples, failed.options)
    },
    /** Call when the dictation button is mounted. Returns the function to call when it is unmounted. */
    mount(): () => void {
      const unsubscribe = subscribeTranscriptionProgress((report) => {
        // A report may belong to other settings than those of this dictation.
        const isOwn = report.language === options?.local.language && report.model === options.local.model
        if (isOwn) set({ modelLoad: report.phase === 'ready' ? undefined : report })
      })
      // Needed if the effect runs again on the same dictation, as in React's Strict Mode.
      isLeft = false
      const stopWatching = leftRecordings.subscribe(takeBack)
      // Subscribing reports only later changes, so look for a recording that was left before.
      takeBack()
      return () => {
        unsubscribe()
        stopWatching()
        leave()
      }
    },
  }
}

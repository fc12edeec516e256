/*
 * Renders the microphone button of a composer and the state of its dictation. `createDictation`
 * holds that state in a store outside React; the button subscribes to it, derives its label, icon,
 * tooltip and blocked state from it, and sends presses back. Recognised text doesn't pass through
 * here: it goes straight to the listener callbacks in the props. While a failure is stored and the
 * status is idle, a popover with the error takes the place of the button.
 */
import { Popover } from '@heroui/react/popover'
import { Mic, TriangleAlert, X } from 'lucide-react'
import { type Ref, useEffect, useImperativeHandle, useLayoutEffect, useState } from 'react'
import { useStore } from 'zustand'
import { Button } from '../../frame/controls/Button.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { Tooltip } from '../../frame/controls/Tooltip.tsx'
import { t } from '../../frame/text/t.ts'
import { holdLayout } from '../../runtime/values/viewport.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import {
  createDictation,
  type DictationFailure,
  type DictationState,
  HOST_RECORDING_LIMIT_SECONDS,
  type TranscriptListener,
} from './createDictation.ts'

export type VoiceInputHandle = {
  /** Starts or stops dictation. Returns false if neither is possible now. */
  toggle: () => boolean
}

export type VoiceInputButtonProps = TranscriptListener & {
  ref?: Ref<VoiceInputHandle>
  isDisabled?: boolean
  /**
   * Replaces the label and blocks starting while it is set. A recording or a host transcription
   * can still be ended.
   */
  unavailableHint?: string
}

/**
 * With a limit of 300 seconds, the warning appears from 285 seconds on, shown as 4:45.
 */
const WARN_FROM_SECONDS = HOST_RECORDING_LIMIT_SECONDS - 15

/** Dictates text into the composer. Never sends it. */
export function VoiceInputButton({ ref, isDisabled, unavailableHint, ...listener }: VoiceInputButtonProps) {
  const dictation = useDictation(listener)
  const state = useStore(dictation.store)
  const { status, usesHost, failure, elapsedSeconds } = state
  const isRecording = status === 'recording'
  const isDictating = status !== 'idle'
  useEffect(() => (isDictating ? holdLayout() : undefined), [isDictating])
  const canCancel = status === 'transcribing' && usesHost
  const canEnd = isRecording || canCancel
  // What can be ended is never blocked, even if `isDisabled` is set meanwhile. Otherwise, the
  // button is blocked while the microphone starts, during a transcription by the worker, which
  // can't be cancelled, and when idle with `isDisabled` or a hint.
  const isBlocked = !canEnd && (status !== 'idle' || isDisabled === true || unavailableHint !== undefined)
  function toggle(): boolean {
    if (!isBlocked) dictation.press()
    return !isBlocked
  }
  // Has no dependency list, so the handle gets the `toggle` of the latest render and with it the
  // current `isBlocked`. It must stay above the early return below: hooks have to run in the same
  // order in every render, and the handle keeps working while the popover is shown.
  useImperativeHandle(ref, () => ({ toggle }))

  if (failure && status === 'idle') {
    return (
      <DictationFailurePopover
        failure={failure}
        isRetryDisabled={isDisabled}
        onRetry={dictation.retry}
        onDiscard={dictation.dropFailure}
      />
    )
  }
  const label = (!canEnd && unavailableHint) || labelOf(state)
  const warning =
    isRecording && usesHost && elapsedSeconds >= WARN_FROM_SECONDS && t('Recording stops after five minutes.')
  // The seconds are padded to two digits: 65 elapsed seconds are shown as 1:05.
  const progress = isRecording ? (
    <span className={`tabular-nums ${warning ? 'text-danger' : ''}`}>
      <span className="mr-1.5 inline-block size-2 rounded-full bg-danger" />
      {t('Recording {time}', {
        time: `${Math.floor(elapsedSeconds / 60)}:${String(elapsedSeconds % 60).padStart(2, '0')}`,
      })}
      <span className="block">{warning}</span>
    </span>
  ) : (
    canCancel && describeJob(state)
  )
  // The tooltip opens on hover when idle and is held open otherwise. The changing key remounts it
  // between the two, so that it never switches from uncontrolled to controlled.
  return (
    <>
      <Tooltip
        key={status === 'idle' ? 'hovered' : 'held'}
        content={progress || label}
        delay={300}
        isOpen={status === 'idle' ? undefined : true}
      >
        <Button
          isIconOnly
          variant="ghost"
          aria-label={label}
          data-dictating={isDictating || undefined}
          isDisabled={isBlocked}
          preventFocusOnPress
          className={`group/voice ${isRecording ? 'text-danger' : 'text-muted'}`}
          onPress={toggle}
        >
          {status === 'idle' && <Mic />}
          {isRecording && (
            <span className="quorvane-voice-recording relative grid place-items-center">
              <span className="quorvane-voice-recording__ring absolute size-6 rounded-full bg-danger-soft motion-safe:animate-pulse" />
              <Mic className="quorvane-voice-recording__icon relative size-4" />
            </span>
          )}
          {status !== 'idle' && !isRecording && (
            <span className={canCancel ? 'group-hover/voice:hidden group-focus-visible/voice:hidden' : ''}>
              <PixelLoader size="sm" />
            </span>
          )}
          {canCancel && <X className="hidden group-hover/voice:block group-focus-visible/voice:block" />}
        </Button>
      </Tooltip>
      {isRecording && usesHost && (
        <span role="status" className="sr-only">
          {warning}
        </span>
      )}
    </>
  )
}

/**
 * The state initialiser keeps one dictation for the life of the component. `listener` is a new
 * object in each render, so the layout effect passes on the latest one after every render, and
 * before `mount` runs, because layout effects run before other effects.
 */
function useDictation(listener: TranscriptListener) {
  const [dictation] = useState(() => createDictation(listener))
  useLayoutEffect(() => dictation.setListener(listener))
  useEffect(() => dictation.mount(), [dictation])
  return dictation
}

/**
 * Checks the statuses in order, so the last two lines apply only to a transcription by the worker.
 * There, no `modelLoad` means that the model is transcribing, one without a progress that it is
 * loading, and a progress of 41.6 is shown as 42%.
 */
function labelOf({ status, usesHost, modelLoad }: DictationState): string {
  if (status === 'idle') return t('Start dictation')
  if (status === 'starting') return t('Starting the microphone…')
  if (status === 'recording') return t('Stop dictation')
  if (usesHost) return t('Cancel the transcription')
  if (modelLoad?.progress === undefined) return t(modelLoad ? 'Loading the speech model…' : 'Transcribing…')
  return t('Loading the speech model: {percent}%', { percent: Math.round(modelLoad.progress) })
}

function describeJob({ job }: DictationState): string {
  if (job?.phase === 'uploading') return t('Uploading the recording…')
  return t(job?.phase === 'loading' ? 'Loading the speech model…' : 'Transcribing…')
}

type FailureProps = {
  failure: DictationFailure
  isRetryDisabled: boolean | undefined
  onRetry: () => void
  onDiscard: () => void
}

function DictationFailurePopover({
  failure: { message, canRetry },
  isRetryDisabled,
  onRetry,
  onDiscard,
}: FailureProps) {
  const [isOpen, setOpen] = useState(true)
  const title = t('Dictation failed')
  // Sets the state directly instead of going through `onOpenChange`, so the failure stays even if
  // it can't be retried.
  function openSettings(): void {
    setOpen(false)
    usePanelStore.getState().openSettingsSection('audio')
  }
  // Closing the popover only hides it if the recording can be retried; the icon opens it again.
  // Without a recording, closing discards the failure, which brings the microphone button back.
  return (
    <Popover isOpen={isOpen} onOpenChange={(opens) => (opens || canRetry ? setOpen(opens) : onDiscard())}>
      <IconButton label={title} tooltipDelay={300}>
        <TriangleAlert className="text-danger" />
      </IconButton>
      <Popover.Content placement="top end" className="w-80 max-w-[calc(100vw-2rem)]">
        <Popover.Dialog className="flex flex-col gap-1.5">
          <Popover.Heading className="text-sm font-semibold">{title}</Popover.Heading>
          <p role="alert" className="text-xs wrap-anywhere text-muted">
            {message}
          </p>
          {canRetry && (
            <p className="text-xs text-muted">{t('The recording was kept and can be transcribed again.')}</p>
          )}
          <div className="mt-1.5 flex flex-wrap justify-end gap-1.5">
            {canRetry && (
              <Button size="sm" variant="primary" isDisabled={isRetryDisabled} onPress={onRetry}>
                {t('Retry')}
              </Button>
            )}
            <Button size="sm" variant="secondary" onPress={openSettings}>
              {t('Audio settings')}
            </Button>
            <Button size="sm" variant="ghost" onPress={onDiscard}>
              {t(canRetry ? 'Discard' : 'Dismiss')}
            </Button>
          </div>
        </Popover.Dialog>
      </Popover.Content>
    </Popover>
  )
}

import { type Ref, type RefObject, Suspense } from 'react'
import { createDeferredComponent } from '../../shell/deferred/createDeferredComponent.tsx'
import { useComposerInputInboxStore } from '../inbox/useComposerInputInboxStore.ts'
import type { ComposerInputHandle } from '../types.ts'
import type { VoiceInputButtonProps, VoiceInputHandle } from '../voice/VoiceInputButton.tsx'

const DeferredVoiceInputButton = createDeferredComponent<VoiceInputButtonProps>(
  async () => (await import('../voice/VoiceInputButton.tsx')).VoiceInputButton,
)

type Props = {
  show: boolean
  isDisabled?: boolean
  unavailableHint?: string
  /**
   * Returns the key of the composer that takes over if this one is unmounted during a transcription. That
   * composer gets the text, or offers to retry if the transcription failed.
   */
  successorComposerKey: () => string
  mentionRef: RefObject<ComposerInputHandle | null>
  voiceInputRef?: Ref<VoiceInputHandle>
}

/** The dictation button in the bar. Transcripts go to the editor that is mounted when they arrive. */
export function VoiceInputSlot({ show, successorComposerKey, mentionRef, voiceInputRef, ...props }: Props) {
  if (!show) return null
  return (
    <Suspense>
      <DeferredVoiceInputButton
        {...props}
        ref={voiceInputRef}
        successorComposerKey={successorComposerKey}
        onTranscript={(text) => mentionRef.current?.commitVoiceTranscript(text)}
        onTranscriptPreview={(text) => mentionRef.current?.previewVoiceTranscript(text)}
        onTranscriptCancel={() => mentionRef.current?.clearVoiceTranscriptPreview()}
        onLateTranscript={(content) =>
          useComposerInputInboxStore.getState().enqueue(successorComposerKey(), [{ kind: 'text', content }])
        }
      />
    </Suspense>
  )
}

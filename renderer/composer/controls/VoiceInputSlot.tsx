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
  /** Of the composer that gets what is written down, or can't be, only when this one is gone. Asked for then. */
  heirKey: () => string
  mentionRef: RefObject<ComposerInputHandle | null>
  voiceInputRef?: Ref<VoiceInputHandle>
}

/** The dictation button's place in the bar. Transcripts go to whichever editor is there when they arrive. */
export function VoiceInputSlot({ show, heirKey, mentionRef, voiceInputRef, ...props }: Props) {
  if (!show) return null
  return (
    <Suspense>
      <DeferredVoiceInputButton
        {...props}
        ref={voiceInputRef}
        heirKey={heirKey}
        onTranscript={(text) => mentionRef.current?.commitVoiceTranscript(text)}
        onTranscriptPreview={(text) => mentionRef.current?.previewVoiceTranscript(text)}
        onTranscriptCancel={() => mentionRef.current?.clearVoiceTranscriptPreview()}
        onLateTranscript={(content) =>
          useComposerInputInboxStore.getState().enqueue(heirKey(), [{ kind: 'text', content }])
        }
      />
    </Suspense>
  )
}

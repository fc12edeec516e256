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
  composerKey: string
  mentionRef: RefObject<ComposerInputHandle | null>
  voiceInputRef?: Ref<VoiceInputHandle>
}

/** The dictation button's place in the bar. Transcripts go to whichever editor is there when they arrive. */
export function VoiceInputSlot({ show, composerKey, mentionRef, voiceInputRef, ...props }: Props) {
  if (!show) return null
  return (
    <Suspense>
      <DeferredVoiceInputButton
        {...props}
        ref={voiceInputRef}
        onTranscript={(text) => mentionRef.current?.commitVoiceTranscript(text)}
        onTranscriptPreview={(text) => mentionRef.current?.previewVoiceTranscript(text)}
        onTranscriptCancel={() => mentionRef.current?.clearVoiceTranscriptPreview()}
        onLateTranscript={(content) =>
          useComposerInputInboxStore.getState().enqueue(composerKey, [{ kind: 'text', content }])
        }
      />
    </Suspense>
  )
}

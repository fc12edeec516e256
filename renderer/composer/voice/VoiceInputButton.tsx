import type { Ref } from 'react'
import { notBuiltView } from '../../contracts/notBuilt.ts'

export type VoiceInputHandle = {
  /** Starts or stops dictation. False when the button can do neither now. */
  toggle: () => boolean
}

export type VoiceInputButtonProps = {
  ref?: Ref<VoiceInputHandle>
  isDisabled?: boolean
  unavailableHint?: string
  onTranscript: (text: string) => void
  onTranscriptPreview: (text: string) => void
  onTranscriptCancel: () => void
}

export const VoiceInputButton = notBuiltView<VoiceInputButtonProps>('dictation')

import { AudioLines, Mic, MicOff, PhoneOff, Volume2, VolumeX } from 'lucide-react'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { PixelLoader } from '../../frame/controls/PixelLoader.tsx'
import { t } from '../../frame/text/t.ts'
import { useOnScreenKeyboard } from '../../runtime/values/hardwareKeyboard.ts'
import { threadVoiceSession, useThreadVoiceStore } from './threadVoiceSession.ts'

type ButtonProps = { scopeId: string; isDisabled?: boolean; isQuiet?: boolean; onStart?: () => void }

/**
 * Starts a spoken conversation. Takes the place of Send. A running conversation can always be ended, even if
 * the button is disabled.
 */
export function VoiceConversationButton({ scopeId, isDisabled, isQuiet, onStart }: ButtonProps) {
  const phase = useThreadVoiceStore((voice) =>
    [voice.threadId, voice.scopeId].includes(scopeId) ? voice.phase : 'idle',
  )
  const hasOnScreenKeyboard = useOnScreenKeyboard()
  const { label, icon } = {
    idle: { label: t('Start a voice conversation'), icon: <AudioLines /> },
    connecting: { label: t('Connecting…'), icon: <PixelLoader size="sm" /> },
    connected: { label: t('End the voice conversation'), icon: <PhoneOff /> },
  }[phase]
  return (
    <IconButton
      {...(!isQuiet && { variant: 'primary', className: 'quorvane-composer-send', 'data-composer-send': '' })}
      label={label}
      tooltipDelay={0}
      // On devices with an on-screen keyboard, starting a voice conversation takes the focus from the prompt.
      // Otherwise, the keyboard would cover half of the conversation.
      preventFocusOnPress={phase !== 'idle' || !hasOnScreenKeyboard}
      isDisabled={phase === 'idle' && isDisabled}
      onPress={() => (phase === 'idle' ? onStart?.() : threadVoiceSession.stopScope(scopeId))}
    >
      {icon}
    </IconButton>
  )
}

/**
 * The controls of a spoken conversation. If there is text in the prompt (`hasDraft`), the button that ends
 * the conversation isn't highlighted, because Send is.
 */
export function VoiceConversationBar({ threadId, hasDraft }: { threadId: string; hasDraft: boolean }) {
  const { phase, muted, speakerMuted } = useThreadVoiceStore()
  // Don't take the focus, or the next space that the user types would toggle the button again.
  const toggle = { tooltipDelay: 300, tooltipPlacement: 'top', preventFocusOnPress: true } as const
  return (
    <div data-live-voice="" className="flex items-center gap-0.5">
      <span role="status" className="sr-only">
        {phase === 'connecting'
          ? t('Connecting…')
          : t(muted ? 'The microphone is muted' : 'The conversation is live')}
      </span>
      <IconButton
        {...toggle}
        label={t(speakerMuted ? 'Unmute the speaker' : 'Mute the speaker')}
        isActive={speakerMuted}
        onPress={() => threadVoiceSession.toggleSpeakerMuted(threadId)}
      >
        {speakerMuted ? <VolumeX /> : <Volume2 />}
      </IconButton>
      <IconButton
        {...toggle}
        label={t(muted ? 'Unmute the microphone' : 'Mute the microphone')}
        isActive={muted}
        onPress={() => threadVoiceSession.toggleMuted(threadId)}
      >
        {muted ? <MicOff /> : <Mic />}
      </IconButton>
      <VoiceConversationButton scopeId={threadId} isQuiet={hasDraft} />
    </div>
  )
}

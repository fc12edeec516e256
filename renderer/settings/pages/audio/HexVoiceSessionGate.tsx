import { useState } from 'react'
import { createHexVoiceClient } from '../../../composer/voice/createHexVoiceClient.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { ConfirmDialog } from '../../../frame/controls/ConfirmDialog.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { t } from '../../../frame/text/t.ts'
import { useRemoteServerStatuses } from '../../../projects/machines/useProjectMachines.ts'
import { boundHost } from '../../../remote/browserClient/boundHost.ts'
import { isRemoteHttpWebsocketTransport } from '../../../runtime/clientRuntime.ts'
import { rowProps } from '../../search/defineRows.ts'
import { AUDIO_ROWS } from '../../search/rows/audio.ts'
import { SettingsRow } from '../../../frame/controls/SettingsForm.tsx'
import { describeHexVoiceSetup, statusLine } from './describeHexVoiceSetup.ts'
import { HexVoiceSetupDialog } from './HexVoiceSetupDialog.tsx'
import { SETUP_TONE_CLASSES } from './SetupStepCard.tsx'
import { useHexVoiceSetup } from './useHexVoiceSetup.ts'

/**
 * Shows the voice engine of the current host. The key resets the row when the connection or the language
 * changes.
 */
export function HexVoiceSessionGate({ language }: { language: string }) {
  const statuses = useRemoteServerStatuses()
  const hostKey = isRemoteHttpWebsocketTransport() ? (boundHost()?.connectionKey ?? '') : undefined
  const isConnected = hostKey === undefined || statuses[hostKey] === 'online'
  return (
    <HexVoiceEngineRow
      key={[hostKey, isConnected, language].join(':')}
      language={language}
      isConnected={isConnected}
    />
  )
}

function HexVoiceEngineRow({ language, isConnected }: { language: string; isConnected: boolean }) {
  const [session] = useState(() => (isConnected ? createHexVoiceClient() : undefined))
  const voice = useHexVoiceSetup(session, language)
  const model = useSharedSettingsStore(({ audio }) => audio.hexModel)
  const [isOpen, setOpen] = useState(false)
  const [isRemoving, setRemoving] = useState(false)
  const state = describeHexVoiceSetup(voice.setup, voice.models, model)
  const { text, tone } = statusLine(state, voice)
  return (
    <SettingsRow
      {...rowProps(AUDIO_ROWS.hexModel)}
      description={
        <span role="status" className={tone && SETUP_TONE_CLASSES[tone]}>
          {text}
        </span>
      }
    >
      <Button variant="secondary" className="min-w-20" onPress={() => setOpen(true)}>
        {state.engineInstalled || state.installing ? t('Manage') : t('Set up')}
      </Button>
      <HexVoiceSetupDialog
        isOpen={isOpen}
        onOpenChange={setOpen}
        voice={voice}
        state={state}
        model={model}
        language={language}
        onRemove={() => setRemoving(true)}
      />
      <ConfirmDialog
        isOpen={isRemoving}
        title={t('Remove the voice engine?')}
        body={
          <>
            {t('Dictation needs the built-in model until you install it again.')}
            <FormError text={voice.actionError?.message} />
          </>
        }
        confirmLabel={t('Remove')}
        isPending={voice.isActing}
        onConfirm={() => voice.run('engine', (host) => host.removeEngine().then(() => setRemoving(false)))}
        onClose={() => setRemoving(false)}
      />
    </SettingsRow>
  )
}

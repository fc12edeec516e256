import { Cpu, Download } from 'lucide-react'
import type { ReactNode } from 'react'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { Button, type ButtonProps } from '../../../frame/controls/Button.tsx'
import { Modal, type ModalProps } from '../../../frame/controls/Modal.tsx'
import { Select } from '../../../frame/controls/select/Select.tsx'
import { t } from '../../../frame/text/t.ts'
import { isRemoteHttpWebsocketTransport } from '../../../runtime/clientRuntime.ts'
import { AUDIO_ROWS } from '../../search/rows/audio.ts'
import { engineLine, type HexVoiceState, megabytes, modelLine } from './describeHexVoiceSetup.ts'
import { SetupStepCard } from './SetupStepCard.tsx'
import type { useHexVoiceSetup } from './useHexVoiceSetup.ts'

type Steps = {
  voice: ReturnType<typeof useHexVoiceSetup>
  state: HexVoiceState
  model: string
  language: string
  onRemove: () => void
}

export function HexVoiceSetupDialog({
  isOpen,
  onOpenChange,
  ...steps
}: Steps & Pick<ModalProps, 'isOpen' | 'onOpenChange'>) {
  const { setup, connectionError } = steps.voice
  function switchToBuiltIn(): void {
    useSharedSettingsStore.getState().setAudioSetting('transcriptionBackend', 'transformers')
  }
  const footer = (
    <>
      <Button variant="ghost" className="mr-auto" onPress={switchToBuiltIn}>
        <Cpu />
        {t('Use the built-in model')}
      </Button>
      <Button variant="secondary" onPress={() => onOpenChange(false)}>
        {t('Done')}
      </Button>
    </>
  )
  return (
    <Modal isOpen={isOpen} onOpenChange={onOpenChange} title={t(AUDIO_ROWS.hexModel.title)} footer={footer}>
      <div className="space-y-4 text-xs text-muted">
        {connectionError ? (
          <p role="alert" title={connectionError} className="line-clamp-2 min-h-[2lh] text-danger">
            {connectionError}
          </p>
        ) : (
          <p>
            {processingLocation(setup?.hostName)}
            <span className="block min-h-lh">
              {setup && [setup.hostName, setup.platform, setup.arch].join(' · ')}
            </span>
          </p>
        )}
        <EngineStep {...steps} />
        <ModelStep {...steps} />
        <p>{t('Downloads continue when you close this window.')}</p>
      </div>
    </Modal>
  )
}

function processingLocation(hostName: string | undefined): string {
  if (!isRemoteHttpWebsocketTransport()) return t('Speech is converted to text on this computer.')
  return hostName
    ? t('Speech is converted to text on {hostName}.', { hostName })
    : t('Speech is converted to text on the host.')
}

function EngineStep({ voice, state, onRemove }: Steps) {
  const { engine, installing, engineInstalled } = state
  const isDisabled = voice.busy || state.preparing
  const install = () => voice.run('engine', (host) => host.install())
  const engineSize = megabytes(engine?.downloadBytes)

  function action(): ReactNode {
    if (!engine || engine.state === 'unsupported') return null
    if (installing)
      return (
        <CancelButton
          isDisabled={voice.busy}
          onPress={() => voice.run('engine', (host) => host.cancelInstall())}
        />
      )
    if (!engineInstalled) {
      return (
        <Button size="sm" isDisabled={isDisabled} onPress={install}>
          <Download />
          {engineSize ? t('Install ({engineSize} MB)', { engineSize }) : t('Install')}
        </Button>
      )
    }
    if (engine.source === 'external') return null
    return (
      <>
        {state.updateAvailable && (
          <Button size="sm" isDisabled={isDisabled} onPress={install}>
            {t('Update')}
          </Button>
        )}
        <Button size="sm" variant="ghost" isDisabled={isDisabled} onPress={onRemove}>
          {t('Remove')}
        </Button>
      </>
    )
  }
  return (
    <SetupStepCard
      number={1}
      title={t('Engine')}
      complete={engineInstalled}
      detail={engineLine(state, voice)}
      action={action()}
      progress={installing ? (engine?.progress ?? 'indeterminate') : undefined}
    />
  )
}

function ModelStep({ voice, state, model, language }: Steps) {
  const { preparation, preparing, selected, ready, engineInstalled } = state
  const { busy, models, run } = voice

  function action(): ReactNode {
    if (preparing && preparation)
      return (
        <CancelButton
          isDisabled={busy}
          onPress={() => run('model', (host) => host.cancelPreparation(preparation.id))}
        />
      )
    if (!engineInstalled || !selected || ready) return null
    const modelSize = megabytes(selected.downloadBytes)
    const download = modelSize ? t('Download ({modelSize} MB)', { modelSize }) : t('Download')
    return (
      <Button
        size="sm"
        isDisabled={busy}
        onPress={() => run('model', (host) => host.prepare(model, language))}
      >
        {selected.installed ? t('Prepare') : download}
      </Button>
    )
  }
  return (
    <SetupStepCard
      number={2}
      title={t('Model')}
      complete={ready}
      detail={modelLine(state, voice)}
      action={action()}
      progress={preparing ? (preparation?.progress ?? 'indeterminate') : undefined}
    >
      <Select
        aria-label={t('Model')}
        className="w-full"
        placeholder={engineInstalled ? t('Choose a model') : t('No models yet')}
        isDisabled={busy || !engineInstalled || preparing || models.length === 0}
        options={models.map(({ id, name, installed, verified, downloadBytes }) => ({
          id,
          label: installed && verified ? t('{name} (installed)', { name }) : name,
          detail: downloadBytes
            ? t('{size} MB', { size: megabytes(downloadBytes) })
            : t('No download needed'),
        }))}
        value={selected?.id}
        onChange={(id) => useSharedSettingsStore.getState().setAudioSetting('hexModel', id)}
      />
    </SetupStepCard>
  )
}

function CancelButton(props: Pick<ButtonProps, 'isDisabled' | 'onPress'>) {
  return (
    <Button {...props} size="sm" variant="ghost">
      {t('Cancel')}
    </Button>
  )
}

import { useEffect, useState } from 'react'
import { VoiceInputButton } from '../../../composer/voice/VoiceInputButton.tsx'
import { ignoreFailure } from '../../../contracts/helpers/ignoreFailure.ts'
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import type { SelectOption } from '../../../frame/controls/select/selectOption.ts'
import { t } from '../../../frame/text/t.ts'
import { useActiveLocale } from '../../../frame/text/useActiveLocale.ts'
import { rowProps } from '../../search/defineRows.ts'
import { AUDIO_ROWS } from '../../search/rows/audio.ts'
import { PAGE_ROWS } from '../../search/rows/pages.ts'
import { SettingsGroup, SettingsPage, SettingsRow } from '../../../frame/controls/SettingsForm.tsx'
import { SelectRow, SwitchRow } from '../../widgets/settingRows.tsx'
import { HexVoiceSessionGate } from './HexVoiceSessionGate.tsx'
import { MicrophoneLevelTest } from './MicrophoneLevelTest.tsx'

const SYSTEM_DEFAULT = 'system-default'
const WIDTH = 280
const LANGUAGES = 'en ar cs da de el es fi fr he hi hu id it ja ko nl no pl pt ro ru sv th tr uk vi zh'.split(
  ' ',
)

export function AudioSettingsPage() {
  const audio = useSharedSettingsStore((state) => state.audio)
  const { setAudioSetting: set } = useSharedSettingsStore.getState()
  const { microphoneDeviceId, transcriptionLanguage, transcriptionBackend, transcriptionModel, hexModel } =
    audio
  const { microphones, refresh } = useMicrophones(microphoneDeviceId)
  const locale = useActiveLocale()
  const names = new Intl.DisplayNames(locale, { type: 'language' })
  const languages = LANGUAGES.map((id) => ({ id, label: names.of(id) ?? id })).sort((a, b) =>
    a.label.localeCompare(b.label, locale),
  )
  return (
    <SettingsPage {...rowProps(PAGE_ROWS.audio)}>
      {!isSecureContext && (
        <p role="alert" className="text-sm text-danger">
          {t('Browsers allow the microphone only on secure pages. Open this page over HTTPS.')}
        </p>
      )}
      <SettingsGroup title={t('Microphone')} description={t('Dictate a message instead of typing it.')}>
        <SwitchRow
          row={AUDIO_ROWS.showVoiceInputButton}
          value={audio.showVoiceInputButton}
          onChange={(isOn) => set('showVoiceInputButton', isOn)}
        />
        <SelectRow
          row={AUDIO_ROWS.microphoneDevice}
          width={WIDTH}
          options={microphones}
          value={microphoneDeviceId || SYSTEM_DEFAULT}
          onChange={(id) => set('microphoneDeviceId', id === SYSTEM_DEFAULT ? '' : id)}
        />
        <SettingsRow {...rowProps(AUDIO_ROWS.testMicrophone)}>
          <MicrophoneLevelTest key={microphoneDeviceId} onAllowed={refresh} />
        </SettingsRow>
      </SettingsGroup>
      <SettingsGroup title={t('Speech to text')} description={t('Recordings stay on your own machines.')}>
        <SelectRow
          row={AUDIO_ROWS.voiceInputLanguage}
          width={WIDTH}
          options={languages}
          value={transcriptionLanguage}
          onChange={(code) => set('transcriptionLanguage', code)}
        />
        <SelectRow
          row={AUDIO_ROWS.transcriptionBackend}
          width={WIDTH}
          options={[
            { id: 'transformers', label: t('Built-in model') },
            { id: 'hex', label: t('Host voice engine') },
          ]}
          value={transcriptionBackend}
          onChange={(backend) => set('transcriptionBackend', backend)}
        />
        {transcriptionBackend === 'hex' ? (
          <HexVoiceSessionGate language={transcriptionLanguage} />
        ) : (
          <>
            <SelectRow
              row={AUDIO_ROWS.voiceInputModel}
              width={WIDTH}
              options={[
                { id: 'tiny', label: t('Small and fast') },
                { id: 'base', label: t('Larger and more accurate') },
              ]}
              value={transcriptionModel}
              onChange={(model) => set('transcriptionModel', model)}
            />
            <SwitchRow
              row={AUDIO_ROWS.useWebGpu}
              value={audio.useWebGpu}
              onChange={(isOn) => set('useWebGpu', isOn)}
            />
          </>
        )}
      </SettingsGroup>
      <TestDictationPanel
        onHeard={refresh}
        key={[
          transcriptionBackend,
          transcriptionLanguage,
          transcriptionModel,
          hexModel,
          microphoneDeviceId,
        ].join(':')}
      />
    </SettingsPage>
  )
}

function useMicrophones(chosenId: string): { microphones: SelectOption[]; refresh: () => void } {
  const [devices, setDevices] = useState<MediaDeviceInfo[]>([])
  const [allowances, setAllowances] = useState(0)
  useEffect(() => {
    // Browsers only provide this on secure pages, which are those loaded over HTTPS or from this machine.
    const media = navigator.mediaDevices as MediaDevices | undefined
    const closed = new AbortController()
    const list = () =>
      ignoreFailure(media?.enumerateDevices().then((found) => !closed.signal.aborted && setDevices(found)))
    list()
    media?.addEventListener('devicechange', list, { signal: closed.signal })
    return () => closed.abort()
  }, [allowances])
  // Skip devices without an id. Browsers hide the ids until the user allows the use of a microphone.
  const inputs = devices.filter(
    ({ kind, deviceId }) => kind === 'audioinput' && deviceId && deviceId !== 'default',
  )
  const isGone = chosenId && !inputs.some(({ deviceId }) => deviceId === chosenId)
  const microphones = [
    { id: SYSTEM_DEFAULT, label: t('System default') },
    ...inputs.map(({ deviceId, label }, index) => ({
      id: deviceId,
      label: label || t('Microphone {number}', { number: index + 1 }),
    })),
    ...(isGone ? [{ id: chosenId, label: t("A microphone that isn't connected") }] : []),
  ]
  return { microphones, refresh: () => setAllowances((count) => count + 1) }
}

function TestDictationPanel({ onHeard }: { onHeard: () => void }) {
  const [text, setText] = useState({ final: '', preview: '' })
  const setPreview = (preview: string) => setText(({ final }) => ({ final, preview }))
  const shown = text.preview || text.final
  return (
    <section
      aria-label={t(AUDIO_ROWS.testDictation.title)}
      className="space-y-2 border-t border-separator pt-4"
    >
      <SettingsRow {...rowProps(AUDIO_ROWS.testDictation)}>
        <div className="flex items-center gap-1">
          {text.final && (
            <Button size="sm" variant="ghost" onPress={() => setText({ final: '', preview: '' })}>
              {t('Clear')}
            </Button>
          )}
          <VoiceInputButton
            onTranscript={(final) => {
              setText({ final, preview: '' })
              onHeard()
            }}
            onTranscriptPreview={setPreview}
            onTranscriptCancel={() => setPreview('')}
          />
        </div>
      </SettingsRow>
      <p
        role="status"
        className={`min-h-16 rounded-md border border-border p-2 text-sm whitespace-pre-wrap ${shown ? '' : 'text-muted'}`}
      >
        {shown || t('What you say appears here.')}
      </p>
    </section>
  )
}

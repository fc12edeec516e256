import { ArrowLeft, Camera, CornerDownLeft, Delete, House, ScanText, Send, X } from 'lucide-react'
import { useState } from 'react'
import type { DeviceActionRequest, DeviceSession } from '../../../contracts/records/hosts/device.ts'
import { CopyValueButton } from '../../../frame/controls/CopyValueButton.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { msg, t } from '../../../frame/text/t.ts'

type Props = {
  session: DeviceSession
  isBusy: boolean
  canInput: boolean
  inspection: string | undefined
  onInput: (action: DeviceActionRequest) => Promise<void>
  onScreenshot: () => void
  onInspect: () => void
  onCloseInspection: () => void
}

export function DeviceControls({ session, isBusy, canInput, inspection, ...on }: Props) {
  const key = (name: 'home' | 'back' | 'enter' | 'backspace', label: string, icon: React.ReactNode) => (
    <IconButton
      size="sm"
      label={label}
      tooltipPlacement="top"
      isDisabled={!canInput}
      onPress={() => void on.onInput({ kind: 'key', key: name })}
    >
      {icon}
    </IconButton>
  )
  return (
    <div className="flex shrink-0 flex-col gap-2 border-t border-border p-2">
      <div role="toolbar" aria-label={t('Device controls')} className="flex items-center gap-1">
        {key('home', t(msg('Home', 'key of a device')), <House aria-hidden />)}
        {session.device.platform === 'android' && key('back', t('Back'), <ArrowLeft aria-hidden />)}
        {key('enter', t('Enter'), <CornerDownLeft aria-hidden />)}
        {key('backspace', t('Backspace'), <Delete aria-hidden />)}
        <span className="flex-1" />
        <IconButton
          size="sm"
          label={t('Save a picture')}
          tooltipPlacement="top"
          isDisabled={isBusy}
          onPress={on.onScreenshot}
        >
          <Camera aria-hidden />
        </IconButton>
        <IconButton
          size="sm"
          label={t('Read the screen as text')}
          tooltipPlacement="top"
          isActive={inspection !== undefined}
          isDisabled={isBusy || !session.device.accessibility}
          onPress={on.onInspect}
        >
          <ScanText aria-hidden />
        </IconButton>
      </div>
      {session.access === 'control' && <TextEntry canInput={canInput} onInput={on.onInput} />}
      {inspection !== undefined && (
        <section className="flex max-h-60 flex-col rounded-lg border border-border">
          <header className="flex items-center gap-1 ps-3 pe-1">
            <h3 className="flex-1 text-xs font-medium">{t('On the screen')}</h3>
            <CopyValueButton
              value={inspection}
              label={t('Copy')}
              failureMessage={t("The text couldn't be copied.")}
            />
            <IconButton size="sm" label={t('Close')} onPress={on.onCloseInspection}>
              <X aria-hidden />
            </IconButton>
          </header>
          <pre className="overflow-auto px-3 pb-3 font-mono text-xs whitespace-pre-wrap">{inspection}</pre>
        </section>
      )}
    </div>
  )
}

function TextEntry({ canInput, onInput }: Pick<Props, 'canInput' | 'onInput'>) {
  const [text, setText] = useState('')
  return (
    <form
      className="flex gap-1"
      onSubmit={(event) => {
        event.preventDefault()
        if (text && canInput) void onInput({ kind: 'text', text }).then(() => setText(''))
      }}
    >
      <input
        aria-label={t('Text for the device')}
        placeholder={t('Text for the device')}
        value={text}
        disabled={!canInput}
        className="h-7 min-w-0 flex-1 rounded-md border border-border bg-transparent px-2 outline-focus focus-visible:outline-2 disabled:opacity-45"
        onChange={(event) => setText(event.currentTarget.value)}
      />
      <IconButton type="submit" size="sm" label={t('Send')} isDisabled={!canInput || !text}>
        <Send aria-hidden />
      </IconButton>
    </form>
  )
}

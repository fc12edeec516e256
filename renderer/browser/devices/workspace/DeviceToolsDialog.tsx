import { useState } from 'react'
import {
  type DeviceControl,
  DeviceControlSchema,
  type DeviceControlState,
  type DeviceEntry,
} from '../../../contracts/records/hosts/device.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { Select } from '../../../frame/controls/select/Select.tsx'
import { TextField } from '../../../frame/controls/TextField.tsx'
import { t } from '../../../frame/text/t.ts'

type Props = {
  device: DeviceEntry
  state: DeviceControlState | undefined
  disabled: boolean
  onAction: (control: DeviceControl) => void
  onClose: () => void
}

export function DeviceToolsDialog({ onClose, ...form }: Props) {
  return (
    <Modal isOpen title={t('Device tools')} onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DeviceToolsForm {...form} />
    </Modal>
  )
}

const TEXT_SIZES = { small: 0.85, standard: 1, large: 1.15, extraLarge: 1.3 }

function DeviceToolsForm({ device, state, disabled, onAction }: Omit<Props, 'onClose'>) {
  const offers = (type: DeviceControl['type']) => device.controls?.actions.includes(type) === true
  const send = (control: unknown) => {
    const checked = DeviceControlSchema.safeParse(control)
    if (checked.success) onAction(checked.data)
  }
  const onOff = (value: boolean | undefined) => (value === undefined ? null : value ? 'on' : 'off')
  const switchOptions = [
    { id: 'on', label: t('On') },
    { id: 'off', label: t('Off') },
  ]
  const size = Object.entries(TEXT_SIZES).find(([, scale]) => scale === state?.fontScale)?.[0]
  return (
    <section aria-label={t('Device tools')} className="flex flex-col gap-4">
      {offers('openUrl') && (
        <OneFieldForm
          label={t('Address')}
          placeholder="https://example.com"
          action={t('Open')}
          disabled={disabled}
          toControl={(url) => ({ type: 'openUrl', url })}
          onAction={onAction}
        />
      )}
      {offers('launchApp') && (
        <OneFieldForm
          label={t('App')}
          placeholder="com.example.app"
          action={t('Start')}
          disabled={disabled}
          toControl={(applicationId) => ({ type: 'launchApp', applicationId })}
          onAction={onAction}
        />
      )}
      <div className="grid gap-3 sm:grid-cols-2">
        {offers('appearance') && (
          <Select
            label={t('Appearance')}
            isDisabled={disabled}
            placeholder={state?.appearance === 'system' ? t('System') : t('Choose…')}
            value={state?.appearance}
            options={[
              { id: 'light', label: t('Light') },
              { id: 'dark', label: t('Dark') },
            ]}
            onChange={(value) => send({ type: 'appearance', value })}
          />
        )}
        {offers('textSize') && (
          <Select
            label={t('Text size')}
            isDisabled={disabled}
            value={size}
            options={[
              { id: 'small', label: t('Small') },
              { id: 'standard', label: t('Standard') },
              { id: 'large', label: t('Large') },
              { id: 'extraLarge', label: t('Extra large') },
            ]}
            onChange={(value) => send({ type: 'textSize', value })}
          />
        )}
        {offers('orientation') && (
          <Select
            label={t('Orientation')}
            isDisabled={disabled}
            value={null}
            options={[
              { id: 'portrait', label: t('Portrait') },
              { id: 'landscapeLeft', label: t('Landscape, turned left') },
              { id: 'upsideDown', label: t('Upside down') },
              { id: 'landscapeRight', label: t('Landscape, turned right') },
            ]}
            onChange={(value) => send({ type: 'orientation', value })}
          />
        )}
        {offers('reduceMotion') && (
          <Select
            label={t('Reduce motion')}
            isDisabled={disabled}
            value={onOff(state?.reduceMotion)}
            options={switchOptions}
            onChange={(value) => send({ type: 'reduceMotion', enabled: value === 'on' })}
          />
        )}
        {offers('network') && (
          <Select
            label={t('Network')}
            isDisabled={disabled}
            value={onOff(state?.networkEnabled)}
            options={switchOptions}
            onChange={(value) => send({ type: 'network', enabled: value === 'on' })}
          />
        )}
      </div>
      <p className="text-xs text-muted">{t('These change the device itself, for all of its apps.')}</p>
    </section>
  )
}

function OneFieldForm(props: {
  label: string
  placeholder: string
  action: string
  disabled: boolean
  toControl: (text: string) => DeviceControl
  onAction: (control: DeviceControl) => void
}) {
  const { label, placeholder, action, disabled, toControl, onAction } = props
  const [text, setText] = useState('')
  const control = toControl(text.trim())
  const canSend = !disabled && DeviceControlSchema.safeParse(control).success
  return (
    <div className="flex items-end gap-2">
      <TextField
        label={label}
        placeholder={placeholder}
        value={text}
        isDisabled={disabled}
        onChange={setText}
        onEnter={() => canSend && onAction(control)}
      />
      <Button variant="secondary" isDisabled={!canSend} onPress={() => onAction(control)}>
        {action}
      </Button>
    </div>
  )
}

/*
 * Builds the dialog that changes settings of a device, offering just the groups that the device's
 * `actions` list names. Raw input is put together as a candidate control, and
 * `DeviceControlSchema` decides whether it reaches `onAction`. The selects for the device's
 * settings take their values from `state`, so a choice shows up there after the parent passes in
 * new values. What the user types for addresses, apps and positions lives in the small forms and
 * is lost when the dialog closes.
 */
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
import { type Message, msg, t } from '../../../frame/text/t.ts'

type Props = {
  device: DeviceEntry
  /**
   * Undefined until the device's settings are known. The selects then have no value, but can still
   * be used to send one.
   */
  state: DeviceControlState | undefined
  disabled: boolean
  onAction: (control: DeviceControl) => void
  onClose: () => void
}

/**
 * `isOpen` is constant, so the dialog goes away only when the parent stops rendering it in answer
 * to `onClose`.
 */
export function DeviceToolsDialog({ onClose, ...form }: Props) {
  return (
    <Modal
      isOpen
      title={t('Device tools')}
      // The component library doesn't find the title in a separate window, so set the dialog's accessible
      // name here, too.
      aria-label={t('Device tools')}
      onOpenChange={(isOpen) => !isOpen && onClose()}
    >
      <DeviceToolsForm {...form} />
    </Modal>
  )
}

type PermissionControl = Extract<DeviceControl, { type: 'permission' }>

/**
 * Maps each option's id to the font scale that the device reports for it. The scales are used only
 * for reading: a change sends the id, such as `large`, and not 1.15.
 */
const TEXT_SIZES = { small: 0.85, standard: 1, large: 1.15, extraLarge: 1.3 }

/**
 * Two selects can't show their state as a normal value. An appearance of `system` has no option of
 * its own, so it appears as the placeholder. Orientation gets a constant `null`, because nothing
 * is read from `state` for it.
 */
function DeviceToolsForm({ device, state, disabled, onAction }: Omit<Props, 'onClose'>) {
  // A device without `controls` offers nothing, because the comparison with `true` turns
  // `undefined` into false.
  const offers = (type: DeviceControl['type']) => device.controls?.actions.includes(type) === true
  // Takes `unknown` so that a select's value needs no cast. The schema narrows it to a
  // `DeviceControl`, and a value that it rejects is dropped without a message.
  const send = (control: unknown) => {
    const checked = DeviceControlSchema.safeParse(control)
    if (checked.success) onAction(checked.data)
  }
  // Keeps "not known" apart from "off": `undefined` becomes `null`, which selects neither option,
  // while `false` becomes `off`.
  const onOff = (value: boolean | undefined) => (value === undefined ? null : value ? 'on' : 'off')
  const switchOptions = [
    { id: 'on', label: t('On') },
    { id: 'off', label: t('Off') },
  ]
  // Looks for an exact match. A scale of 1.15 gives `large`, but 1.1 matches no entry and gives
  // `undefined`, so no size is selected.
  const size = Object.entries(TEXT_SIZES).find(([, scale]) => scale === state?.fontScale)?.[0]
  return (
    <section aria-label={t('Device tools')} className="flex flex-col gap-4">
      {offers('openUrl') && <AddressForm disabled={disabled} onAction={onAction} />}
      {(offers('launchApp') || offers('permission')) && (
        <AppForm
          canLaunch={offers('launchApp')}
          canPermit={offers('permission')}
          disabled={disabled}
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
            placeholder={t('Choose…')}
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
            placeholder={t('Choose…')}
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
      {offers('location') && <LocationForm disabled={disabled} onAction={onAction} />}
      <p className="text-xs text-muted">{t('These settings change the whole device, for all apps.')}</p>
    </section>
  )
}

type FormProps = { disabled: boolean; onAction: (control: DeviceControl) => void }

/**
 * Returns the parsed control, or `undefined` if the input is invalid. The forms call it while
 * rendering, so one result both enables the button and is the value that gets sent.
 */
const check = (control: unknown) => DeviceControlSchema.safeParse(control).data

function AddressForm({ disabled, onAction }: FormProps) {
  const [text, setText] = useState('')
  const control = check({ type: 'openUrl', url: text.trim() })
  // Enter in the text field calls this directly, without passing through the button, so the
  // button's conditions are repeated here.
  const open = () => control && !disabled && onAction(control)
  return (
    <div className="flex items-end gap-2">
      <TextField
        label={t('Address')}
        placeholder="https://example.com"
        value={text}
        isDisabled={disabled}
        onChange={setText}
        onEnter={open}
      />
      <Button variant="secondary" isDisabled={disabled || !control} onPress={open}>
        {t('Open')}
      </Button>
    </div>
  )
}

/**
 * The record type demands a label for every permission in the schema, so adding one there without
 * a label here fails type checking. The keys also serve as the ids of the select's options.
 */
const PERMISSIONS: Record<PermissionControl['permission'], Message> = {
  camera: msg('Camera'),
  microphone: msg('Microphone'),
  photos: msg('Photos'),
  contacts: msg('Contacts'),
  calendar: msg('Calendar'),
  location: msg('Location', 'where a phone is'),
  notifications: msg('Notifications'),
  motion: msg('Motion'),
}

/**
 * One app field serves both starting an app and changing its permissions, so it is shown if the
 * device offers either of them.
 */
function AppForm({
  canLaunch,
  canPermit,
  disabled,
  onAction,
}: FormProps & { canLaunch: boolean; canPermit: boolean }) {
  const [text, setText] = useState('')
  // Held as a plain string, as the select's ids are. The schema check in `decide` narrows it to a
  // known permission.
  const [permission, setPermission] = useState('camera')
  const applicationId = text.trim()
  // Also tells whether the app's id is valid for the permission buttons, so it is computed even if
  // the device can't launch apps.
  const launch = check({ type: 'launchApp', applicationId })
  // `canLaunch` matters here because Enter in the field calls this even when the Start button
  // isn't rendered.
  const start = () => launch && !disabled && canLaunch && onAction(launch)
  // The control is built on the press, because the decision is known only then.
  const decide = (decision: PermissionControl['decision']) => {
    const control = check({ type: 'permission', applicationId, permission, decision })
    if (control) onAction(control)
  }
  return (
    <div className="flex flex-col gap-2">
      <div className="flex items-end gap-2">
        <TextField
          label={t('App')}
          placeholder="com.example.app"
          value={text}
          isDisabled={disabled}
          onChange={setText}
          onEnter={start}
        />
        {canLaunch && (
          <Button variant="secondary" isDisabled={disabled || !launch} onPress={start}>
            {t('Start')}
          </Button>
        )}
      </div>
      {canPermit && (
        <div className="flex items-end gap-2">
          <Select
            label={t('Permission')}
            isDisabled={disabled}
            value={permission}
            options={Object.entries(PERMISSIONS).map(([id, label]) => ({ id, label: t(label) }))}
            onChange={setPermission}
          />
          <Button variant="secondary" isDisabled={disabled || !launch} onPress={() => decide('grant')}>
            {t('Allow')}
          </Button>
          <Button variant="secondary" isDisabled={disabled || !launch} onPress={() => decide('revoke')}>
            {t('Revoke')}
          </Button>
        </div>
      )}
    </div>
  )
}

function LocationForm({ disabled, onAction }: FormProps) {
  const [latitude, setLatitude] = useState('')
  const [longitude, setLongitude] = useState('')
  // `Number('')` is 0, so check for empty fields.
  const isFilled = latitude.trim() !== '' && longitude.trim() !== ''
  // `Number` ignores surrounding spaces, so " 52.5 " gives 52.5, but "52,5" gives `NaN`. The
  // schema judges the resulting numbers. With an empty field this is `false`, which disables the
  // button just as a rejected control does.
  const control =
    isFilled && check({ type: 'location', latitude: Number(latitude), longitude: Number(longitude) })
  const set = () => control && !disabled && onAction(control)
  return (
    <div className="flex items-end gap-2">
      <TextField
        label={t('Latitude')}
        inputMode="decimal"
        value={latitude}
        isDisabled={disabled}
        onChange={setLatitude}
        onEnter={set}
      />
      <TextField
        label={t('Longitude')}
        inputMode="decimal"
        value={longitude}
        isDisabled={disabled}
        onChange={setLongitude}
        onEnter={set}
      />
      <Button variant="secondary" isDisabled={disabled || !control} onPress={set}>
        {t('Set')}
      </Button>
    </div>
  )
}

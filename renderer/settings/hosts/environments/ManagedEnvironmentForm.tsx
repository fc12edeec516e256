/*
 * Edits the connection details of one SSH machine, for a new one as well as an existing one. The
 * form starts from kept input or else from the initial values, keeps edits while the user types,
 * and hands all its fields to the parent on submit. Saving and closing are up to the parent, which
 * passes the busy state and the error back in.
 */
import { X } from 'lucide-react'
import { useState } from 'react'
import { shallow } from 'zustand/shallow'
import { Button } from '../../../frame/controls/Button.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { useConfirmBeforeLeaving } from '../../../frame/controls/leavePage.ts'
import { TextField } from '../../../frame/controls/TextField.tsx'
import { t } from '../../../frame/text/t.ts'
import { typedEnvironment } from './typedMachines.ts'
import type { EnvironmentForm } from './useManagedEnvironments.ts'

type Props = {
  /**
   * The key under which the user's unsaved input is kept. The parent must clear that input when it closes the
   * form.
   */
  formPlace: string
  initial: EnvironmentForm
  submitLabel: string
  isBusy: boolean
  /** The error of the last attempt to save the form. */
  error?: string | null | undefined
  onSubmit: (form: EnvironmentForm) => void
  onCancel: () => void
}

export function ManagedEnvironmentForm(props: Props) {
  const { formPlace, initial, submitLabel, isBusy, error, onSubmit, onCancel } = props
  const [form, setForm] = useState(() => typedEnvironment.read(formPlace) ?? initial)
  // Compared field by field, so restoring the initial text makes the form unedited again, and
  // leaving then needs no confirmation.
  const isEdited = !shallow(form, initial)
  typedEnvironment.useKept(formPlace, isEdited ? form : undefined)
  useConfirmBeforeLeaving(isEdited, () => typedEnvironment.forget(formPlace))
  // Applies to the button and to Enter. Trimming is just for this test: a label of spaces is
  // refused, but onSubmit gets the text as typed.
  const canSubmit = !isBusy && form.label.trim() !== '' && form.target.trim() !== ''
  // Connects a text field to one key of the form. The port field has to put its own onChange after
  // this spread, or the digit filter would be lost. With the filter, '22a' becomes '22'.
  const field = (name: keyof EnvironmentForm) => ({
    value: form[name],
    onChange: (text: string) => setForm({ ...form, [name]: text }),
    onEnter: () => canSubmit && onSubmit(form),
  })
  return (
    <div className="flex flex-col gap-3">
      <TextField autoFocus label={t('Name')} placeholder={t('Name')} maxLength={100} {...field('label')} />
      <TextField label={t('Target')} placeholder={t('user@machine')} {...field('target')} />
      <div className="grid grid-cols-[minmax(0,1fr)_minmax(0,2fr)] gap-3">
        <TextField
          label={t('Port')}
          placeholder={t('Port')}
          inputMode="numeric"
          {...field('port')}
          // Allow digits only: the host would treat any other input as no port.
          onChange={(port) => setForm({ ...form, port: port.replace(/\D/g, '') })}
        />
        <TextField
          label={t('Credential')}
          placeholder={t('Path of a key file on the host')}
          {...field('credentialRef')}
        />
      </div>
      <FormError text={error} />
      <div className="flex gap-2">
        <Button isDisabled={!canSubmit} isPending={isBusy} onPress={() => onSubmit(form)}>
          {submitLabel}
        </Button>
        <Button variant="ghost" isDisabled={isBusy} onPress={onCancel}>
          <X />
          {t('Cancel')}
        </Button>
      </div>
    </div>
  )
}

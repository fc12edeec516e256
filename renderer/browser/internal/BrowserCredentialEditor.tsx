/*
 * Shows a form for one credential, keeps the edits in local state and sends them to the host on
 * save. The first attempt carries no permission to overwrite. If the host answers with
 * PASSWORD_SAVED_CODE, the user is asked, and only a yes sends the same credential again with
 * `replaces`. The form doesn't close itself: it reports through onSaved or onClose, and the parent
 * removes it.
 */
import { useState } from 'react'
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { PASSWORD_SAVED_CODE } from '../../contracts/wire/names.ts'
import { askToConfirm } from '../../frame/controls/askToConfirm.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { Modal } from '../../frame/controls/Modal.tsx'
import { TextField } from '../../frame/controls/TextField.tsx'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { callHost } from '../../runtime/bridge.ts'

/** A new credential has no id. */
export type BrowserCredentialFields = {
  id?: string
  /**
   * Sent only together with an id, as the state of the credential that this edit is based on.
   */
  updatedAt?: number
  origin: string
  username: string
  password: string
}

type Props = { initial: BrowserCredentialFields; onClose: () => void; onSaved: () => void }

export function BrowserCredentialEditor({ initial, onClose, onSaved }: Props) {
  const [fields, setFields] = useState(initial)
  const [isSaving, setSaving] = useState(false)
  const { id, updatedAt, origin, username, password } = fields
  // Each change creates a new object, so `fields !== initial` marks the form as edited even after
  // the user types the old text back.
  const change = (name: keyof BrowserCredentialFields) => (value: string) =>
    setFields((known) => ({ ...known, [name]: value }))

  const save = async () => {
    setSaving(true)
    // Without an id the spread adds nothing, so a new credential is sent with neither id nor
    // updatedAt. Only the origin is trimmed, because spaces can belong to a password.
    const credential = { ...(id && { id, updatedAt }), origin: origin.trim(), username, password }
    await callHost('browserUpsertCredential', credential)
      .catch(async (error: unknown) => {
        // Other errors skip the question and reach showFailure below.
        if (!isRecord(error) || error.code !== PASSWORD_SAVED_CODE) throw error
        const isAgreed = await askToConfirm({
          title: t('Replace the saved password?'),
          body: translateErrorMessage(error),
          confirmLabel: t('Replace'),
        })
        // A refusal must differ from success, which yields undefined. With 'kept', onSaved isn't
        // called and the form stays open with its input.
        if (!isAgreed) return 'kept'
        await callHost('browserUpsertCredential', { ...credential, replaces: true })
        return undefined
      })
      .then((outcome) => outcome !== 'kept' && onSaved(), showFailure)
    // Also reached after a failed call, because showFailure handles the rejection. The form
    // unlocks and the user can try again.
    setSaving(false)
  }
  return (
    <Modal
      isOpen
      isLocked={isSaving}
      isEdited={fields !== initial}
      onOpenChange={(isOpen) => !isOpen && onClose()}
      title={id ? t('Edit password') : t('Add password')}
      footer={
        <>
          <Button variant="ghost" isDisabled={isSaving} onPress={onClose}>
            {t('Cancel')}
          </Button>
          <Button isDisabled={!origin.trim() || !password} isPending={isSaving} onPress={() => void save()}>
            {t('Save')}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3">
        <TextField
          id="browser-credential-origin"
          label={t('Website')}
          inputMode="url"
          placeholder="https://example.com"
          value={origin}
          onChange={change('origin')}
        />
        <TextField
          id="browser-credential-username"
          label={t('Username')}
          autoComplete="username"
          value={username}
          onChange={change('username')}
        />
        <TextField
          id="browser-credential-password"
          label={t('Password')}
          type="password"
          autoComplete="new-password"
          value={password}
          onChange={change('password')}
        />
      </div>
    </Modal>
  )
}

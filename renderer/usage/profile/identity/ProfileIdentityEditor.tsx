/*
 * Shows a dialog that edits the name, handle and avatar colour of a profile. The identity from the
 * parent is copied into local fields when the dialog opens or the identity's content changes, and
 * the inputs then work on that copy alone. Saving merges the copy over the full identity, waits
 * for the parent's promise and closes the dialog only if it succeeds.
 */
import { Check } from 'lucide-react'
import { useState } from 'react'
import { shallow } from 'zustand/shallow'
import type { ProfileIdentity } from '../../../contracts/records/usage/profile.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { TextField } from '../../../frame/controls/TextField.tsx'
import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import { ProfileAvatar } from '../ProfileIdentityHeader.tsx'

/**
 * Each string serves as the swatch's background, its React key and the saved value. If one is
 * edited here, a profile saved with the former string no longer matches and falls back to the
 * first colour when its fields are loaded.
 */
const AVATAR_COLORS = [
  'oklch(0.62 0.11 245)',
  'oklch(0.6 0.14 295)',
  'oklch(0.58 0.15 25)',
  'oklch(0.6 0.13 150)',
  'oklch(0.66 0.13 78)',
  'oklch(0.6 0.12 200)',
] as const

type Props = {
  open: boolean
  identity: ProfileIdentity
  onClose: () => void
  onSave: (identity: ProfileIdentity) => Promise<void>
}

/**
 * Only these parts of the identity are editable. Whatever else the identity holds passes through a
 * save untouched.
 */
type Fields = Pick<ProfileIdentity, 'name' | 'handle' | 'avatarColor'>

/**
 * The handle is cleaned on each change, not on save: "Ada-B 1" becomes "adab1" as it is typed. The
 * avatar in the title reads the same fields, so it previews a new name or colour before saving.
 */
export function ProfileIdentityEditor({ open, identity, onClose, onSave }: Props) {
  const [seen, setSeen] = useState({ open, identity })
  const [fields, setFields] = useState<Fields>(identity)
  const [isSaving, setSaving] = useState(false)
  // Each answer of the host contains a new object, so compare its content: only another identity may reset
  // what the user has typed.
  if (seen.open !== open || !shallow(seen.identity, identity)) {
    // React allows setting state while rendering and renders again at once, so the old fields
    // never reach the screen. The new pair must be stored here, because otherwise the condition
    // would hold on each pass and the render would loop.
    setSeen({ open, identity })
    // Closing leaves the fields alone. They are filled again on the next opening, which drops
    // edits that were not saved.
    if (open) setFields(fieldsOf(identity))
  }
  const change = (changed: Partial<Fields>) => setFields({ ...fields, ...changed })

  async function save(): Promise<void> {
    setSaving(true)
    try {
      // The spread order matters: the edited fields must come after the identity to override it. A
      // name of only spaces trims to an empty string, so the previous name is kept.
      await onSave({ ...identity, ...fields, name: fields.name.trim() || identity.name })
      onClose()
    } catch (error) {
      // The dialog stays open with the user's input, for a retry.
      showFailure(error)
    } finally {
      setSaving(false)
    }
  }

  return (
    <Modal
      isOpen={open}
      onOpenChange={(isOpen) => isOpen || onClose()}
      className="max-w-105"
      title={
        <span className="flex items-center gap-3">
          <ProfileAvatar
            name={fields.name.trim() || identity.name}
            color={fields.avatarColor}
            className="size-12"
          />
          {t('Edit profile')}
        </span>
      }
      footer={
        <>
          <Button variant="ghost" onPress={onClose}>
            {t('Cancel')}
          </Button>
          <Button isPending={isSaving} onPress={save}>
            {t('Save')}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-4">
        <TextField
          label={t('Name')}
          placeholder={t('Your name')}
          maxLength={80}
          value={fields.name}
          onChange={(name) => change({ name })}
        />
        <TextField
          label={t('Handle')}
          placeholder={t('yourname')}
          maxLength={40}
          value={fields.handle}
          onChange={(handle) => change({ handle: handle.replace(/[^A-Za-z0-9]/g, '').toLowerCase() })}
        />
        <div role="group" aria-label={t('Colour')} className="flex flex-col gap-2">
          <span aria-hidden className="text-xs font-medium text-muted">
            {t('Colour')}
          </span>
          <div className="flex gap-2">
            {AVATAR_COLORS.map((color) => (
              <button
                key={color}
                type="button"
                aria-label={t('Choose the colour {color}', { color })}
                aria-pressed={color === fields.avatarColor}
                onClick={() => change({ avatarColor: color })}
                style={{ backgroundColor: color }}
                className="flex size-8 items-center justify-center rounded-full text-white outline-offset-2 outline-focus focus-visible:outline-2"
              >
                {color === fields.avatarColor && <Check aria-hidden className="size-4" />}
              </button>
            ))}
          </div>
        </div>
      </div>
    </Modal>
  )
}

function fieldsOf({ name, handle, avatarColor }: ProfileIdentity): Fields {
  // A colour outside the palette, such as an empty string, is replaced by the first one, so that a
  // swatch shows as pressed.
  const isOffered = AVATAR_COLORS.some((color) => color === avatarColor)
  return { name, handle, avatarColor: isOffered ? avatarColor : AVATAR_COLORS[0] }
}

/*
 * Lets the user enter, replace or remove an API key without ever being shown the stored one. Typed
 * text stays in local state until a submit passes it, trimmed, to `onSave`. Saving and removing
 * share one function and one pending state, so neither can be started from here while the other
 * runs. The caller decides where the key is stored and how the agent's status is refreshed
 * afterwards.
 */
import { Trash2 } from 'lucide-react'
import { useState } from 'react'
import { SECRET_MASK } from '../../../../contracts/settings/agentSecrets.ts'
import { Button } from '../../../../frame/controls/Button.tsx'
import { IconButton } from '../../../../frame/controls/IconButton.tsx'
import { t } from '../../../../frame/text/t.ts'
import { showFailure } from '../../../../frame/toast/showFailure.ts'
import { toast } from '../../../../frame/toast/toast.ts'
import { SettingsRow } from '../../../../frame/controls/SettingsForm.tsx'
import { PanelForm, PlainInput } from '../../shared/panelParts.tsx'
import { usePendingAction } from '../../shared/usePendingAction.ts'

type Props = {
  description: string
  isStored: boolean
  isEnabled: boolean
  /**
   * Off by default. The remove button also needs `isStored`, so it doesn't appear when there is
   * nothing to remove.
   */
  canClear?: boolean
  /** Called with an empty string to remove the key. */
  onSave: (key: string) => Promise<unknown>
  refresh: () => Promise<unknown>
}

/** Edits the API key. The host never returns it, so a mask only shows that one is stored. */
export function CursorApiKeyRow({
  description,
  isStored,
  isEnabled,
  canClear = false,
  onSave,
  refresh,
}: Props) {
  // Holds the raw input. It is trimmed for the check and for the save, so a field with just spaces
  // can't be submitted.
  const [typed, setTyped] = useState('')
  // Switches the field from the mask to `typed`. Focus turns it on, which empties a masked field
  // for a new key. Blur turns it off again if nothing was typed, which brings the mask back.
  const [isEditing, setEditing] = useState(false)
  const [pending, run] = usePendingAction<'save' | 'clear'>()
  const canSave = isEnabled && typed.trim() !== '' && !pending

  // The order matters: if `onSave` rejects, the lines after it don't run, so the typed key stays
  // in the field for another try and no success message appears.
  async function store(key: string) {
    await onSave(key)
    setTyped('')
    setEditing(false)
    toast.success(key ? t('API key saved.') : t('API key removed.'))
    // The key is already stored, so a failed refresh must not count as a failure to save it.
    await refresh().catch(showFailure)
  }

  return (
    <PanelForm
      className="space-y-2"
      isEdited={typed !== ''}
      onSubmit={() => canSave && run('save', () => store(typed.trim()))}
    >
      <SettingsRow title={t('API key')} description={description} />
      <div className="flex gap-2">
        <PlainInput
          type="password"
          aria-label={t('API key')}
          className="flex-1 font-mono"
          placeholder={t('Enter a key')}
          disabled={!isEnabled || pending !== undefined}
          value={isStored && !isEditing ? SECRET_MASK : typed}
          onFocus={() => setEditing(true)}
          onBlur={() => setEditing(typed !== '')}
          onChange={({ target }) => setTyped(target.value)}
        />
        <Button type="submit" variant="secondary" isDisabled={!canSave} isPending={pending === 'save'}>
          {t('Save key')}
        </Button>
        {canClear && isStored && (
          <IconButton
            label={t('Remove the API key')}
            isDisabled={pending !== undefined}
            onPress={() => run('clear', () => store(''))}
          >
            <Trash2 className="text-danger" />
          </IconButton>
        )}
      </div>
    </PanelForm>
  )
}

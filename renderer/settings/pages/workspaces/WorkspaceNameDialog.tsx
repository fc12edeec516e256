/*
 * Asks for a workspace name in a modal, for creating as well as renaming. The typed text is local
 * state, and the trimmed name goes to onSubmit before onClose runs.
 */
import { useState } from 'react'
import { Button } from '../../../frame/controls/Button.tsx'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { TextField } from '../../../frame/controls/TextField.tsx'
import { t } from '../../../frame/text/t.ts'

type Props = {
  mode: 'create' | 'rename'
  initialName?: string | undefined
  onSubmit: (name: string) => void
  onClose: () => void
}

export function WorkspaceNameDialog({ mode, initialName = '', onSubmit, onClose }: Props) {
  // initialName is read only on mount, so the caller has to mount the dialog anew for each
  // workspace.
  const [text, setText] = useState(initialName)
  const name = text.trim()
  function submit(): void {
    // Enter in the field calls this without the button, so a blank name has to be stopped here
    // too.
    if (!name) return
    onSubmit(name)
    onClose()
  }
  const footer = (
    <>
      <Button variant="ghost" onPress={onClose}>
        {t('Cancel')}
      </Button>
      <Button isDisabled={!name} onPress={submit}>
        {mode === 'create' ? t('Create') : t('Rename')}
      </Button>
    </>
  )
  return (
    <Modal
      isOpen
      onOpenChange={onClose}
      size="sm"
      title={mode === 'create' ? t('New workspace') : t('Rename workspace')}
      footer={footer}
    >
      <TextField
        autoFocus
        label={t('Name')}
        placeholder={t('Side projects')}
        value={text}
        onChange={setText}
        onEnter={submit}
      />
    </Modal>
  )
}

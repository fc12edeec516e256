import { ConfirmDialog } from '../../../frame/controls/ConfirmDialog.tsx'
import { t } from '../../../frame/text/t.ts'

type Props = { name: string; isPending?: boolean; onClose: () => void; onConfirm: () => void }

/** Asks for confirmation, because removing a plugin also deletes the sign-ins to its servers. */
export function RemovePackageDialog({ name, ...props }: Props) {
  return (
    <ConfirmDialog
      isOpen
      title={t('Remove {name}?', { name })}
      body={t('Agents will no longer have its skills and servers. You can install it again.')}
      confirmLabel={t('Remove')}
      {...props}
    />
  )
}

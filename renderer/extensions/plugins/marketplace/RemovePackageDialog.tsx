import { ConfirmDialog } from '../../../frame/controls/ConfirmDialog.tsx'
import { t } from '../../../frame/text/t.ts'

type Props = { name: string; isPending?: boolean; onClose: () => void; onConfirm: () => void }

/** Asks first: the sign-ins at the plugin's servers go with it. */
export function RemovePackageDialog({ name, ...props }: Props) {
  return (
    <ConfirmDialog
      isOpen
      title={t('Remove {name}?', { name })}
      body={t('Its skills and servers are gone for all agents. You can install it again.')}
      confirmLabel={t('Remove')}
      {...props}
    />
  )
}

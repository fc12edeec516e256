import { askToConfirm } from '../../frame/controls/askToConfirm.ts'
import { t } from '../../frame/text/t.ts'
import { confirmsThreadDeletes } from '../../threads/actions/removal/deletePreference.ts'

/** Whoever is asked before one thread goes is asked before several do. */
export async function confirmDeletion(name: string, body: string): Promise<boolean> {
  return (
    !confirmsThreadDeletes() ||
    askToConfirm({ title: t('Delete {name}', { name }), body, confirmLabel: t('Delete') })
  )
}

import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'

export function warnUncertainThreadCommand(): void {
  toast.warning(t('1m02la'))
}

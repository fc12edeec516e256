import { t } from '../../../frame/text/t.ts'
import { toast } from '../../../frame/toast/toast.ts'

export function warnUncertainThreadCommand(): void {
  toast.warning(t('The connection broke while the command was on its way. Checking what the host did…'))
}

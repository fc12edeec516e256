import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import { toast } from '../../frame/toast/toast.ts'
import { isOutcomeUnknown } from './isOutcomeUnknown.ts'

/** Tells why a host didn't take a change, or that nobody knows whether it did. */
export function reportEditFailure(error: unknown): void {
  if (isOutcomeUnknown(error)) toast.warning(t('cThmzl')) // The host's answer was lost, …
  else toast.danger(translateErrorMessage(error))
}

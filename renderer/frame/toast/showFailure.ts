import { withdrawOnceItWorks } from '../../runtime/failureReports.ts'
import { translateErrorMessage } from '../text/describeError.ts'
import { toast } from './toast.ts'

/** The `.catch` of what a user started and nobody waits for. */
export function showFailure(error: unknown): void {
  const key = toast.danger(translateErrorMessage(error))
  withdrawOnceItWorks(error, () => toast.close(key))
}

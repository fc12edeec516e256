import { translateErrorMessage } from '../text/describeError.ts'
import { toast } from './toast.ts'

/** The `.catch` of what a user started and nobody waits for. */
export function showFailure(error: unknown): void {
  toast.danger(translateErrorMessage(error))
}

import { t } from '../text/t.ts'
import { showFailure } from './showFailure.ts'
import { toast } from './toast.ts'

const READING_MS = 10_000

type Options = {
  label?: string
  /**
   * Called when the toast closes without an undo. Use it for follow-up actions that can't be undone, so that
   * they wait until then.
   */
  onDeclined?: () => void
}

/** Reports what a single press has done, which may have been a mistake, and offers to undo it. */
export function offerUndo(
  done: string,
  undo: () => unknown,
  { label = t('Undo'), onDeclined }: Options = {},
): void {
  let isUndone = false
  async function run() {
    isUndone = true
    await undo()
  }
  toast.info(done, {
    timeout: READING_MS,
    actionProps: { children: label, onPress: () => void run().catch(showFailure) },
    onClose: () => {
      if (!isUndone) onDeclined?.()
    },
  })
}

import { t } from '../text/t.ts'
import { showFailure } from './showFailure.ts'
import { toast } from './toast.ts'

const READING_MS = 10_000

type Options = {
  label?: string
  /** For what can't be taken back once it is done: it waits until the offer is over. */
  onDeclined?: () => void
}

/** Tells what one press has done, which may have been a slip, and takes it back at another. */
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

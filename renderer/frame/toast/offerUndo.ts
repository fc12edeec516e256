import { t } from '../text/t.ts'
import { showFailure } from './showFailure.ts'
import { toast } from './toast.ts'

const READING_MS = 10_000

/** Tells what one press has done, which may have been a slip, and takes it back at another. */
export function offerUndo(done: string, undo: () => unknown, label = t('Undo')): void {
  const run = async () => undo()
  toast.info(done, {
    timeout: READING_MS,
    actionProps: { children: label, onPress: () => void run().catch(showFailure) },
  })
}

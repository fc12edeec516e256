import { toast } from '../frame/toast/toast.ts'
import { t } from '../frame/text/t.ts'
import { copyText } from '../frame/util/copyText.ts'
import { type CrashReport, formatCrashReport } from './crashReport.ts'
import { CRASH_TITLES } from './crashTitles.ts'

/**
 * The failures that are currently shown. A failure that repeats, for example in a timer, is only reported
 * again after the user has closed its toast.
 */
const told = new Set<string>()

/**
 * Reports an uncaught failure while the interface still works. The action that failed may be incomplete, but
 * everything else continues.
 */
export function showUncaughtFailure(report: CrashReport): void {
  const { kind, message } = report
  if (told.has(message)) return
  told.add(message)
  toast.danger(CRASH_TITLES[kind](), {
    description: message,
    onClose: () => told.delete(message),
    actionProps: {
      children: t('Copy report'),
      isCopy: true,
      onPress: () => void copyText(formatCrashReport(report)).catch(() => undefined),
    },
  })
}

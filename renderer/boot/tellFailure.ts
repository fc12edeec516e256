import { toast } from '../frame/toast/toast.ts'
import { t } from '../frame/text/t.ts'
import { copyText } from '../frame/util/copyText.ts'
import { type CrashReport, formatCrashReport } from './crashReport.ts'
import { CRASH_TITLES } from './crashTitles.ts'

/** What repeats, as in a timer, is told once until its note is closed. */
const told = new Set<string>()

/** A failure that nobody caught, in a window that stands: what was begun may not have happened, all else goes on. */
export function tellFailure(report: CrashReport): void {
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

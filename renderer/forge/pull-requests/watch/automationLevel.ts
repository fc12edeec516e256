/*
 * Reduces a saved watch to one of three levels, from no automation to fixing and merging, and
 * supplies the translatable texts for these levels and for the reasons why automation is blocked.
 */
import type { PrWatch } from '../../../contracts/records/automation/prWatch.ts'
import { type Message, msg, t } from '../../../frame/text/t.ts'

/** What a host may do automatically for a pull request. */
export type PrAutomationLevel = 'off' | 'fix' | 'merge'

export const AUTOMATION_LEVELS: readonly PrAutomationLevel[] = ['off', 'fix', 'merge']

export const AUTOMATION_LEVEL_NAMES: Record<PrAutomationLevel, Message> = {
  off: msg('Off', 'automation of a pull request'),
  fix: msg('Fix', 'automation of a pull request'),
  merge: msg('Fix and merge'),
}

export function prAutomationLevelOf(watch: PrWatch | null | undefined): PrAutomationLevel {
  // The stronger level is tested first, so a watch with both flags set gives 'merge', not 'fix'.
  // Null and undefined fail both tests and give 'off'.
  if (watch?.autoMerge) return 'merge'
  return watch?.watchEnabled ? 'fix' : 'off'
}

export function prWatchBlockedReasonText(reason: string): string {
  if (reason === 'duplicate-project-watches')
    return t('Another project is already watching this pull request.')
  if (reason === 'agent-unavailable') return t("The agent for this isn't available on the machine.")
  return t("This pull request can't be automated now.")
}

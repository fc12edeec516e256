/*
 * Provides the copy and open actions for both headers and reports the outcome of copying as a
 * toast.
 */
import { t } from '../../../../frame/text/t.ts'
import { showFailure } from '../../../../frame/toast/showFailure.ts'
import { toast } from '../../../../frame/toast/toast.ts'
import { copyText } from '../../../../frame/util/copyText.ts'
import { openExternalWithToast } from '../../../../runtime/values/links.ts'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'
import { usePrSummary } from '../../scope/usePrSummary.ts'

export function usePrShareActions() {
  const { prKey, prNumber } = usePrScope()
  // `||` also turns an empty URL into undefined, so callers need a single check.
  const url = usePrSummary(prKey)?.url || undefined
  const copy = (text: string, done: string) =>
    void copyText(text).then(() => void toast.success(done), showFailure)
  return {
    url,
    // Does nothing without a URL, even if a caller leaves its button enabled.
    copyLink: () => url && copy(url, t('Link copied')),
    copyNumber: () => copy(`#${prNumber}`, t('Number copied')),
    openExternal: () => url && openExternalWithToast(url),
  }
}

/*
 * Turns the scope's read-only state into one line of text. A given reason wins; otherwise cached
 * data is explained before a running load, and a general sentence covers the rest.
 */
import { t } from '../../../../frame/text/t.ts'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'

type Props = { suppressLoading?: boolean; className?: string }

/** Explains why the pull request can't be changed at the moment. */
export function PrReadOnlyNotice({ suppressLoading = false, className }: Props) {
  const { readOnly, readOnlyReason, loading, cached } = usePrScope()
  // `suppressLoading` silences just the first load; with cached data the notice still appears.
  if (!readOnly || (suppressLoading && loading && !cached)) return null
  return (
    <p role="status" className={className}>
      {readOnlyReason ??
        (cached
          ? t('The host is offline. You see the pull request as it was last loaded.')
          : loading
            ? t('Loading the pull request…')
            : t('This pull request is read-only at the moment.'))}
    </p>
  )
}

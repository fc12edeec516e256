/*
 * Lists the comments on lines that wait for a review, and below them a row for those that belong
 * to older commits. It keeps no state: the parent splits the comments into the two groups and
 * handles opening and discarding. Copying is handled here, and ends in a toast or a failure
 * message.
 */
import { Button } from '../../../../frame/controls/Button.tsx'
import { FormError } from '../../../../frame/controls/FormError.tsx'
import { t } from '../../../../frame/text/t.ts'
import { showFailure } from '../../../../frame/toast/showFailure.ts'
import { toast } from '../../../../frame/toast/toast.ts'
import { copyText } from '../../../../frame/util/copyText.ts'
import type { PrDraftComment } from './usePrDraftCommentStore.ts'

type Props = {
  /** The comments that will be sent. */
  drafts: readonly PrDraftComment[]
  /** Comments whose lines may have moved with a newer commit. */
  outdated: readonly PrDraftComment[]
  /**
   * The parent checks the limit, but the error text below repeats the number 100, so both must
   * change together.
   */
  tooMany: boolean
  /**
   * Blocks opening and discarding while a review is being sent. Copying stays possible, because it
   * doesn't change the comments.
   */
  isDisabled: boolean
  onOpen: (draft: PrDraftComment) => void
  onDiscardOutdated: () => void
}

export function PrPendingDraftsSummary({
  drafts,
  outdated,
  tooMany,
  isDisabled,
  onOpen,
  onDiscardOutdated,
}: Props) {
  // Outdated comments alone are enough to show the summary: with 0 drafts and 2 outdated ones,
  // only the row with Copy and Discard appears.
  if (drafts.length + outdated.length === 0) return null
  return (
    <div className="flex flex-col gap-1.5 text-xs">
      {drafts.length > 0 && (
        <>
          <h3 className="font-medium">
            {t('{count, plural, one {# comment on a line} other {# comments on lines}}', {
              count: drafts.length,
            })}
          </h3>
          <ul className="flex max-h-32 flex-col overflow-y-auto">
            {drafts.map((draft) => (
              <li key={draft.id}>
                <button
                  type="button"
                  title={draft.body}
                  disabled={isDisabled}
                  // Truncate the start of a long path, because its end identifies the file.
                  dir="rtl"
                  className="w-full truncate rounded-sm px-1.5 py-1 text-end font-mono outline-focus hover:bg-row-hover focus-visible:outline-2"
                  onClick={() => onOpen(draft)}
                >
                  <bdi dir="ltr">
                    {draft.path}:{draft.line}
                  </bdi>
                </button>
              </li>
            ))}
          </ul>
        </>
      )}
      {tooMany && (
        <FormError text={t('A review can have up to 100 comments. Delete some, or send them separately.')} />
      )}
      {outdated.length > 0 && (
        <div className="flex items-center gap-1 text-muted">
          <span className="me-auto">
            {t(
              '{count, plural, one {# comment belongs to older changes.} other {# comments belong to older changes.}}',
              { count: outdated.length },
            )}
          </span>
          <Button
            size="sm"
            variant="ghost"
            onPress={() =>
              void copyText(asText(outdated)).then(() => toast.success(t('Copied')), showFailure)
            }
          >
            {t('Copy')}
          </Button>
          <Button size="sm" variant="ghost" isDisabled={isDisabled} onPress={onDiscardOutdated}>
            {t('Discard')}
          </Button>
        </div>
      )}
    </div>
  )
}

const asText = (drafts: readonly PrDraftComment[]) =>
  drafts.map(({ path, line, body }) => `${path}:${line}\n${body}`).join('\n\n')

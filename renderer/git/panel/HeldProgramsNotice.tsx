import { ShieldAlert } from 'lucide-react'
import { Button } from '../../frame/controls/Button.tsx'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { askToAllowPrograms } from '../repositoryPrograms.tsx'
import type { Review } from '../reviewTarget.ts'

type Props = { review: Review; programs: readonly string[] }

/**
 * Offers to allow the programs that the repository's git settings name, such as filters. Without the filters,
 * git may list unchanged files as changed.
 */
export function HeldProgramsNotice({ review, programs }: Props) {
  async function handlePress(): Promise<void> {
    if (await askToAllowPrograms(review.projectLocation, programs)) review.onRefresh()
  }
  return (
    <div className="flex shrink-0 items-center gap-2 border-b border-border px-3 py-2 text-xs text-muted">
      <ShieldAlert aria-hidden className="size-4 shrink-0" />
      <p className="min-w-0 flex-1">
        {t("This repository's settings contain programs that are blocked until you allow them.")}
      </p>
      <Button size="sm" variant="secondary" onPress={() => void handlePress().catch(showFailure)}>
        {t('Review')}
      </Button>
    </div>
  )
}

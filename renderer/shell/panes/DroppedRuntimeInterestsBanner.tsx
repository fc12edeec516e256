/*
 * Warns the user while some open threads get no live updates, and renders nothing when the count
 * in the store is zero. The limit in the text is the constant imported from the interest tracker,
 * so the two can't drift apart.
 */
import { TriangleAlert } from 'lucide-react'
import { t } from '../../frame/text/t.ts'
import { useDroppedRuntimeInterestsStore } from '../../runtime/droppedRuntimeInterests.ts'
import { MANAGED_ITEM_INTERESTS_MAX } from '../../runtime/managed/socket/ItemInterestTracker.ts'

export function DroppedRuntimeInterestsBanner() {
  // Selecting just the number means that other changes in this store don't render the banner
  // again.
  const droppedRuntimeThreadCount = useDroppedRuntimeInterestsStore(
    (state) => state.droppedRuntimeThreadCount,
  )
  if (droppedRuntimeThreadCount === 0) return null
  return (
    <div role="status" className="flex shrink-0 items-start gap-2 bg-warning-soft px-3 py-2">
      <TriangleAlert aria-hidden className="mt-0.5 size-4 shrink-0 text-warning" />
      <div>
        <p className="font-medium">{t("Some open threads aren't live")}</p>
        <p className="text-xs">
          {t(
            "{count, plural, one {# thread isn't updated.} other {# threads aren't updated.}} At most {limit} can be live at once; close some panes.",
            { count: droppedRuntimeThreadCount, limit: MANAGED_ITEM_INTERESTS_MAX },
          )}
        </p>
      </div>
    </div>
  )
}

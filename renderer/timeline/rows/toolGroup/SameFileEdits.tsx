/*
 * Groups several edits of one file into a single row that opens to a combined diff. The closed row
 * needs only the summary and the items' failure states. The details of the items are requested
 * when the body is mounted, which the row does only while it is open. The summary and the body are
 * exported separately, so they can also be used without the row.
 */
import { FilePen } from 'lucide-react'
import { AnimatedNumber } from '../../../frame/controls/AnimatedNumber.tsx'
import { DiffStatChip } from '../../../frame/controls/DiffStatChip.tsx'
import { msg, t } from '../../../frame/text/t.ts'
import type { SameFileEdits } from '../../../state/conversation/projection/tools/activitySummary.ts'
import type { RuntimeItem } from '../../../state/conversation/items/types.ts'
import { ReasoningRow } from '../ReasoningRow.tsx'
import { LINE_BODY, LineButton, LineIcon, useRowDisclosure } from '../RowLine.tsx'
import { ActivityRow } from '../tools/ActivityRow.tsx'
import { DeferredDetailPlaceholder, DiffTextBlock, RowBodyView } from '../tools/rowBodies.tsx'
import { activityRowModel, hasFailedByItself, isFailedItem } from '../tools/rowModels.ts'
import { FailureMark, ProjectPathLabel, ToolRowRightLabel } from '../tools/ToolRowFrame.tsx'
import { useDeferredItemsDetails } from '../tools/useDeferredItemDetails.ts'
import { useSameList } from './useSameList.ts'

export function SameFileEditsRow({ items, summary }: { items: RuntimeItem[]; summary: SameFileEdits }) {
  const [isOpen, toggle] = useRowDisclosure()
  // Computed from the items and not from the body, so the mark is visible while the row is closed.
  const hasFailed = items.some((item) => hasFailedByItself(item))
  return (
    <div>
      <LineButton isExpanded={isOpen} onClick={toggle}>
        <SameFileEditsSummary summary={summary} />
        <ToolRowRightLabel>{hasFailed && <FailureMark />}</ToolRowRightLabel>
      </LineButton>
      {isOpen && (
        <div className={LINE_BODY}>
          <SameFileEditsBody items={items} />
        </div>
      )}
    </div>
  )
}

export function SameFileEditsSummary({ summary: { count, path, diffSummary } }: { summary: SameFileEdits }) {
  return (
    <>
      <LineIcon icon={FilePen} />
      <span className="flex min-w-0 items-baseline gap-1 whitespace-nowrap">
        <span>
          <AnimatedNumber value={count} />{' '}
          {t(msg('{count, plural, one {edit} other {edits}}', 'stands after its number'), { count })}:
        </span>
        <ProjectPathLabel path={path} />
      </span>
      <ToolRowRightLabel>
        {diffSummary && (
          <DiffStatChip animated insertions={diffSummary.added} deletions={diffSummary.removed} />
        )}
      </ToolRowRightLabel>
    </>
  )
}

/** Shows the edits of one file as a single diff. Failed edits changed nothing, and are listed separately. */
export function SameFileEditsBody({ items: given }: { items: RuntimeItem[] }) {
  const { items, status } = useDeferredItemsDetails(useSameList(given))
  // Wait for the details of the whole list, so that the diff does not grow piece by piece.
  if (status === 'pending') return <DeferredDetailPlaceholder failed={false} />
  const steps = items.map((item) => {
    // An item without a body here gets a row of its own below. That applies to failed edits, and
    // to all items if the details did not become ready.
    const isMerged = status === 'ready' && !isFailedItem(item)
    return { item, body: isMerged ? activityRowModel(item)?.details().body : undefined }
  })
  const diffs = steps.flatMap(({ body }) => (body?.kind === 'diff' ? [body] : []))
  // Used only for two or more diffs: their texts are joined in item order under the first path
  // that is not empty. A single diff is passed on unchanged, with its own fields.
  const merged = {
    diffText: diffs.map(({ diffText }) => diffText).join('\n'),
    filePath: diffs.find(({ filePath }) => filePath)?.filePath ?? '',
  }
  // Each item appears in exactly one of three groups: the merged diff, other bodies, or rows of
  // their own. Items keep their order within a group, but not across groups.
  return (
    <div className="flex flex-col gap-1">
      {diffs.length > 0 && <DiffTextBlock {...(diffs.length === 1 ? diffs[0]! : merged)} />}
      {steps.map(
        ({ item, body }) => body && body.kind !== 'diff' && <RowBodyView key={item.id} body={body} />,
      )}
      {steps.map(({ item, body }) => {
        if (body) return null
        return item.type === 'reasoning' ? (
          <ReasoningRow key={item.id} item={item} isLive />
        ) : (
          <ActivityRow key={item.id} item={item} />
        )
      })}
    </div>
  )
}

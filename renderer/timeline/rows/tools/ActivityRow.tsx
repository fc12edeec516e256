/*
 * Turns one runtime item into an expandable line. Opening the row lets useDeferredItemDetails
 * supply a fuller item, from which the row model is built again, and the model provides the icon,
 * title, outcome and details that ToolRowFrame lays out. An item without a model shows nothing.
 */
import { DiffStatChip } from '../../../frame/controls/DiffStatChip.tsx'
import { memo } from '../../../frame/text/memo.ts'
import { t } from '../../../frame/text/t.ts'
import type { RuntimeItem } from '../../../state/conversation/items/types.ts'
import { useItemMarkdownContext } from '../../ItemMarkdownContext.ts'
import { useRowDisclosure } from '../RowLine.tsx'
import { DeferredDetailPlaceholder, RowBodyView, ToolDetailSections } from './rowBodies.tsx'
import {
  activityRowModel,
  type CompactRowModel,
  wasCancelled,
  wasInterrupted,
  wasLeftUnanswered,
} from './rowModels.ts'
import { toolIcons } from './toolIcons.ts'
import { FailureMark, ToolRowFrame } from './ToolRowFrame.tsx'
import { useDeferredItemDetails } from './useDeferredItemDetails.ts'

/** A command, a file change, a web search or a tool call. It looks the same alone and in a group. */
export const ActivityRow = memo(function ActivityRow({ item: given }: { item: RuntimeItem }) {
  const [isOpen, toggle] = useRowDisclosure()
  const { item, pending, failed, retry } = useDeferredItemDetails(given, isOpen)
  const location = useItemMarkdownContext()?.projectLocation
  const model = activityRowModel(item, location)
  if (!model) return null
  const isRunning = item.state !== 'completed'
  // A running step has no right label. After that, a cancelled, unanswered or interrupted step
  // shows that note ahead of the model's own outcome. The deferred flag is read from the given
  // item, so a row whose summary has no details can still be opened to load them.
  return (
    <ToolRowFrame
      icon={toolIcons[model.icon]}
      title={model.title}
      titleParts={model.parts}
      isRunning={isRunning}
      rightLabel={isRunning ? undefined : (endNote(item) ?? toolRowRightLabel(model))}
      hasBody={model.hasDetails || given.detailsDeferred === true}
      isExpanded={isOpen}
      onToggle={toggle}
    >
      {pending ? <DeferredDetailPlaceholder failed={failed} retry={retry} /> : <Details model={model} />}
    </ToolRowFrame>
  )
})

/**
 * The frame mounts this only in an open row, so closed rows never call details().
 */
function Details({ model }: { model: CompactRowModel }) {
  const { body, sections } = model.details()
  return <ToolDetailSections sections={sections} leading={body && <RowBodyView body={body} />} />
}

/** Returns why a step wasn't completed, if that isn't an error. */
function endNote(item: RuntimeItem): string | undefined {
  if (wasCancelled(item)) return t('Cancelled')
  if (wasLeftUnanswered(item)) return t('Not answered')
  return wasInterrupted(item) ? t('Interrupted') : undefined
}

function toolRowRightLabel({ isFailed, note, diffSummary }: CompactRowModel) {
  if (isFailed) return <FailureMark note={note} />
  // A missing summary counts as 0 and 0. With 3 lines added and none removed the chip appears,
  // while 0 and 0 falls back to the note.
  const { added = 0, removed = 0 } = diffSummary ?? {}
  return added + removed > 0 ? <DiffStatChip insertions={added} deletions={removed} /> : note
}

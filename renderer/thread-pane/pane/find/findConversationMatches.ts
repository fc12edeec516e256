import { proposedPlan } from '../../../contracts/helpers/proposedPlan.ts'
import { shownAnswersText } from '../../../contracts/helpers/shownAnswersText.ts'
import { withoutMarkup, withoutUsersMarkup } from '../../../contracts/helpers/textMatches.ts'
import type { ProjectLocation } from '../../../contracts/records/projects/location.ts'
import type { HistoryMatches } from '../../../contracts/records/threads/historyPages.ts'
import { countTextMatches } from '../../../shell/find/findInPage.ts'
import { assistantItemText } from '../../../state/conversation/projection/assistantText.ts'
import { planDockStateOf } from '../../../state/conversation/projection/planSteps.ts'
import type { TimelineEntry } from '../../../state/conversation/projection/timelineEntries.ts'
import type { RuntimeItem } from '../../../state/conversation/items/types.ts'
import { contentSearchText } from '../../../timeline/rows/itemPlainText.ts'
import { activityRowModel } from '../../../timeline/rows/tools/rowModels.ts'

/**
 * `occurrence` is the index of the match within its row. `itemIndex` is undefined if the row isn't loaded.
 */
export type FindMatch = { itemId: string; itemIndex?: number; occurrence: number }

const shownTexts = new WeakMap<RuntimeItem, string>()

/**
 * Finds matches in all loaded rows, even in those that aren't rendered. Searches only the text that a row
 * shows while it is collapsed.
 */
export function findConversationMatches(
  entries: readonly TimelineEntry[],
  items: Readonly<Record<string, RuntimeItem>>,
  query: string,
  caseSensitive: boolean,
  location?: ProjectLocation,
): FindMatch[] {
  if (!query) return []
  return entries.flatMap(({ id: itemId }, itemIndex) => {
    const item = items[itemId]
    if (!item) return []
    if (!shownTexts.has(item)) shownTexts.set(item, shownText(item, location))
    const length = countTextMatches(shownTexts.get(item)!, query, caseSensitive)
    return Array.from({ length }, (_, occurrence) => ({ itemId, itemIndex, occurrence }))
  })
}

/** Returns the matches that the host found in messages that this window hasn't loaded. */
export const findOlderMatches = (
  matches: HistoryMatches['matches'],
  items: Readonly<Record<string, RuntimeItem>>,
): FindMatch[] =>
  matches
    .filter(({ itemId }) => !items[itemId])
    .flatMap(({ itemId, count }) =>
      Array.from({ length: count }, (_, occurrence) => ({ itemId, occurrence })),
    )

function shownText(item: RuntimeItem, location: ProjectLocation | undefined): string {
  if (item.type === 'user_message') return withoutUsersMarkup(contentSearchText(item.payload))
  if (item.type === 'assistant_message') return withoutMarkup(assistantItemText(item))
  if (item.type === 'plan') return (planDockStateOf(item)?.steps ?? []).map(({ text }) => text).join('\n')
  if (item.type === 'question_answer') return withoutMarkup(shownAnswersText(item.payload))
  const plan = proposedPlan(item.payload)
  if (plan !== undefined) return withoutMarkup(plan)
  const model = activityRowModel(item, location)
  // Rows omit most of a file's folder, so only its name is searched.
  return (model?.parts?.filePath ? model.parts.path.split(/[\\/]/).at(-1) : model?.title) ?? ''
}

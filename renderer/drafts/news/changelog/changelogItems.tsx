/*
 * Builds news items for selected changes from the releases. The visit's seed and highlight history
 * steer the selection, and the items report back to the store when they are shown or dismissed.
 */
import { t } from '../../../frame/text/t.ts'
import { CHANGE_KIND_STYLES } from '../../../shell/news/changeKinds.ts'
import type { NewsItem } from '../newsItem.ts'
import type { NewsLineVisit } from '../newsVisits.ts'
import { createRandom } from '../planner/random.ts'
import { useNewsLineStore } from '../useNewsLineStore.ts'
import { type ChangelogHighlight, selectHighlights } from './highlights.ts'

/**
 * Combined with the visit's seed, so that the random sequence here differs from one that is
 * created from the plain seed.
 */
const SEED = 0x9e3779b9

export function buildChangelogItems(
  highlights: readonly ChangelogHighlight[],
  { seed, highlightHistory }: NewsLineVisit,
  hidden: ReadonlySet<string>,
): NewsItem[] {
  // The ids of all highlights, including those that aren't selected below.
  const currentIds = highlights.map(({ id }) => id)
  const { markHighlightShown, retireHighlight, hideItemForSession } = useNewsLineStore.getState()
  // Hidden items are removed after the selection, so no other highlight takes their place.
  return selectHighlights(highlights, highlightHistory, createRandom(seed ^ SEED))
    .map((highlight) => ({ highlight, id: `changelog:${highlight.id}` }))
    .filter(({ id }) => !hidden.has(id))
    .map(({ highlight, id }) => {
      const { Icon, tone } = CHANGE_KIND_STYLES[highlight.change.kind]
      return {
        id,
        kind: 'changelog',
        category: highlight.change.kind,
        subject: highlight.version,
        highlight,
        icon: <Icon className={tone} />,
        content: <HighlightLine highlight={highlight} />,
        // This does nothing, because `NewsLine` handles the button itself: it opens a card with the details.
        action: { label: t('Details'), onPress: () => undefined },
        onShown: () => markHighlightShown(highlight.id, currentIds),
        onDismiss() {
          // The store gets two different ids: the highlight's own one here, and the item's id with
          // its prefix for hiding it.
          retireHighlight(highlight.id)
          hideItemForSession(id)
        },
      }
    })
}

/**
 * Prefers the short headline. If it is missing or blank, the full text of the change is shown.
 */
function HighlightLine({ highlight: { version, change } }: { highlight: ChangelogHighlight }) {
  const prefixes = {
    added: t('New in {version}:', { version }),
    improved: t('Improved in {version}:', { version }),
    fixed: t('Fixed in {version}:', { version }),
  }
  return (
    <>
      {prefixes[change.kind]}{' '}
      {change.label && <span className="rounded-sm border border-border px-1 text-2xs">{change.label}</span>}{' '}
      {change.headline?.trim() || change.text}
    </>
  )
}

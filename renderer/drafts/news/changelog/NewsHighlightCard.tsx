/*
 * Renders one change of a release with buttons for closing, for the release notes, for the next
 * change and for the feature it concerns. It keeps no state: the parent passes the shown highlight
 * and replaces it when `onNavigate` reports another.
 */
import { X } from 'lucide-react'
import { Button } from '../../../frame/controls/Button.tsx'
import { IconButton } from '../../../frame/controls/IconButton.tsx'
import { t } from '../../../frame/text/t.ts'
import { ContentSurface } from '../../../shell/frame/ContentSurface.tsx'
import { CHANGE_KIND_STYLES } from '../../../shell/news/changeKinds.ts'
import { useWhatsNewStore } from '../../../shell/news/useWhatsNewStore.ts'
import { findDiscoveryHint } from '../discovery/discoveryCatalog.tsx'
import type { ChangelogHighlight } from './highlights.ts'

type Props = {
  highlight: ChangelogHighlight
  /**
   * The order of this list decides which change is next.
   */
  highlights: readonly ChangelogHighlight[]
  onNavigate: (highlight: ChangelogHighlight) => void
  onClose: () => void
}

/** Shows the details of a change in a release, with a link to the feature and to the next change. */
export function NewsHighlightCard({ highlight, highlights, onNavigate, onClose }: Props) {
  // `position` and `total` come with the highlight itself and aren't derived from `highlights`.
  const { version, change, position, total } = highlight
  const { Icon, label, tone } = CHANGE_KIND_STYLES[change.kind]
  // Without a hint for the change's feature, the button that opens the feature is left out.
  const hint = findDiscoveryHint(change.feature)
  // Wraps around: in a list of three, index 2 leads to (2 + 1) % 3 = 0. If the highlight is no
  // longer in the list, `findIndex` returns -1 and the first one follows. An empty list gives
  // undefined, and a single entry would lead to itself, so the button below checks for both cases.
  const next = highlights[(highlights.findIndex(({ id }) => id === highlight.id) + 1) % highlights.length]
  return (
    <ContentSurface
      role="group"
      aria-label={t('Change in {version}', { version })}
      data-news-highlight-card={highlight.id}
      className="flex flex-col gap-2 bg-overlay! p-3 text-left text-sm shadow-overlay"
    >
      <div className="flex items-center gap-2">
        <Icon aria-hidden className={`size-4 ${tone}`} />
        <span className="text-2xs font-medium uppercase">{t(label)}</span>
        {change.label && <span className="truncate text-xs text-muted">{change.label}</span>}
        <IconButton size="sm" label={t('Close')} tooltip={false} className="ml-auto" onPress={onClose}>
          <X />
        </IconButton>
      </div>
      <p className="max-h-40 overflow-y-auto wrap-anywhere">{change.text}</p>
      <div className="flex flex-wrap items-center gap-1">
        <span className="mr-auto text-xs text-muted">
          {t('Change {position} of {total} in {version}', { position, total, version })}
        </span>
        <Button size="sm" variant="ghost" onPress={() => useWhatsNewStore.getState().openWhatsNew()}>
          {t("What's new")}
        </Button>
        {highlights.length > 1 && next && (
          <Button size="sm" variant="ghost" onPress={() => onNavigate(next)}>
            {t('Next change')}
          </Button>
        )}
        {hint && (
          <Button size="sm" variant="secondary" onPress={hint.open}>
            {t(hint.action)}
          </Button>
        )}
      </div>
    </ContentSurface>
  )
}

/*
 * Builds a phone's top bar: title, state dot, repository and number, and one menu for the actions.
 * The menu gathers state changes, checkout, sharing and the remaining actions into sections, using
 * the same hooks as the wide header, so both offer the same operations from the same rules. The
 * menu changes nothing itself: it calls the hooks' callbacks or sets the overlay's tab or editing
 * flag. The automation sheet is split between two components, with its open state held by their
 * parent.
 */
import { Bot, Copy, Ellipsis, ExternalLink, Hash, Pencil, RefreshCw, Route } from 'lucide-react'
import { useState } from 'react'
import { t } from '../../../../frame/text/t.ts'
import { MobileCircleButton } from '../../../../shell/phone/pageSlots.tsx'
import { type ActionMenuSection, ResponsiveActionMenu } from '../../parts/ResponsiveActionMenu.tsx'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'
import { usePrDetails, usePrSummary } from '../../scope/usePrSummary.ts'
import { PrAutomationChip } from '../../watch/PrAutomationChip.tsx'
import { usePrCheckoutMenu } from '../checkout/usePrCheckoutMenu.tsx'
import { usePrOverlayNavigation } from '../PrOverlayNavigation.tsx'
import { mayEditTitle } from './PrTitleHeader.tsx'
import { usePrShareActions } from './usePrShareActions.ts'
import { usePrStateActions } from './usePrStateActions.ts'

/** The title in a phone's header. */
export function PrTopBarTitle() {
  const { prKey, cacheKey, prNumber, source } = usePrScope()
  const summary = usePrSummary(prKey)
  // The number is the last resort, so the bar has text before anything is loaded: for number 8 it
  // shows "#8".
  const title = usePrDetails(cacheKey)?.title ?? summary?.title ?? `#${prNumber}`
  // On the phone the label isn't visible. It names the coloured dot for screen readers, which
  // would otherwise get the state from colour alone.
  const { state, tone, statusLabel = state } = usePrStateActions()
  // Held here because the menu opens the sheet while the chip renders it and can close it.
  const [isAutomationOpen, setAutomationOpen] = useState(false)
  // Controls the chip and the menu entry together. If the two differed, the entry would open a
  // sheet that isn't mounted.
  const canAutomate = state === 'open' || state === 'draft'
  return (
    <>
      <div className="min-w-0 flex-1">
        <h1 className="truncate text-base/tight font-semibold">{title}</h1>
        <div className="flex min-w-0 items-center gap-1.5 text-xs text-muted">
          {state && (
            <span role="img" aria-label={statusLabel} className={tone}>
              <span className="block size-2 rounded-full bg-current" />
            </span>
          )}
          <span className="truncate">
            {source?.repository} #{prNumber}
          </span>
        </div>
      </div>
      <PrActionsMenu onOpenAutomation={canAutomate ? () => setAutomationOpen(true) : undefined} />
      {canAutomate && (
        <PrAutomationChip sheet={{ open: isAutomationOpen, onOpenChange: setAutomationOpen }} />
      )}
    </>
  )
}

/** The actions that don't fit on a phone's screen. */
function PrActionsMenu({ onOpenAutomation }: { onOpenAutomation: (() => void) | undefined }) {
  const scope = usePrScope()
  const { setTab, setTitleEditing } = usePrOverlayNavigation()
  const { items: states, canChange, busy, run } = usePrStateActions()
  const checkout = usePrCheckoutMenu()
  // Without a URL, the link entries stay in the menu but are disabled, whereas the wide header
  // drops its link buttons. Copying the number needs no URL.
  const { url, copyLink, copyNumber, openExternal } = usePrShareActions()
  const spin = scope.loading ? 'motion-safe:animate-spin' : ''
  // A section that doesn't apply keeps its place with an empty `items` array. In the last section,
  // unavailable entries are left out by spreading an empty array, so refresh is the one entry that
  // is there in any case.
  const sections: ActionMenuSection[] = [
    {
      id: 'state',
      title: t('State'),
      items: canChange
        ? states.map(({ id, label, danger = false }) => ({
            id: `state:${id}`,
            label: t(label),
            danger,
            disabled: busy,
            // The entry's own id carries a prefix, such as `state:close`, which keeps it apart
            // from ids in other sections. `run` needs the bare `close`, because it looks up the
            // handler by that.
            onSelect: () => run(id),
          }))
        : [],
    },
    { id: 'checkout', title: t('Check out'), items: checkout.available ? checkout.items : [] },
    {
      id: 'share',
      title: t('Share'),
      items: [
        { id: 'copy-link', icon: <Copy />, label: t('Copy link'), disabled: !url, onSelect: copyLink },
        { id: 'copy-number', icon: <Hash />, label: t('Copy number'), onSelect: copyNumber },
        {
          id: 'open-external',
          icon: <ExternalLink />,
          label: t('Open in browser'),
          disabled: !url,
          onSelect: openExternal,
        },
      ],
    },
    {
      id: 'other',
      title: t('More'),
      items: [
        ...(mayEditTitle(scope)
          ? [
              {
                id: 'edit-title',
                icon: <Pencil />,
                label: t('Edit title'),
                // Sets just the flag. `PrTitleHeader` reads it and opens the sheet, so it has to
                // be mounted under the same navigation provider.
                onSelect: () => setTitleEditing(true),
              },
            ]
          : []),
        {
          id: 'refresh',
          icon: <RefreshCw className={spin} />,
          label: t('Refresh'),
          onSelect: scope.reload,
        },
        ...(scope.scoped?.capabilities.reviewGuides
          ? [{ id: 'guide', icon: <Route />, label: t('Review guide'), onSelect: () => setTab('guide') }]
          : []),
        ...(onOpenAutomation
          ? [{ id: 'automation', icon: <Bot />, label: t('Automation'), onSelect: onOpenAutomation }]
          : []),
      ],
    },
  ]
  return (
    <ResponsiveActionMenu
      label={t('More actions')}
      sections={sections}
      trigger={
        <MobileCircleButton aria-label={t('More actions')}>
          <Ellipsis />
        </MobileCircleButton>
      }
    />
  )
}

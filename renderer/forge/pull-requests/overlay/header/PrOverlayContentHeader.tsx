/*
 * Lays out a pull request's header as one row: state pill, repository and number, link buttons,
 * and the actions at the right end. The data comes from the overlay's scope, and the hooks for
 * state, sharing and checkout turn it into values and callbacks, so the components here keep no
 * state themselves. The state pill and the checkout button are small components that call their
 * own hook and render nothing when they don't apply. What is shown depends on the state: a draft
 * gets the automation chip but no merge menu, an open pull request gets both.
 */
import { ChevronDown, Copy, Ellipsis, ExternalLink, FolderDown, Hash, RefreshCw, Route } from 'lucide-react'
import { Button } from '../../../../frame/controls/Button.tsx'
import { IconButton } from '../../../../frame/controls/IconButton.tsx'
import { PixelLoader } from '../../../../frame/controls/PixelLoader.tsx'
import { t } from '../../../../frame/text/t.ts'
import { type ActionMenuItem, ResponsiveActionMenu } from '../../parts/ResponsiveActionMenu.tsx'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'
import { PrAutomationChip } from '../../watch/PrAutomationChip.tsx'
import { usePrCheckoutMenu } from '../checkout/usePrCheckoutMenu.tsx'
import { MergeMethodMenu } from '../merge/MergeMethodMenu.tsx'
import { usePrOverlayNavigation } from '../PrOverlayNavigation.tsx'
import { usePrShareActions } from './usePrShareActions.ts'
import { usePrStateActions } from './usePrStateActions.ts'

/** The header of an open pull request, with its state, its actions and a link to the forge. */
export function PrOverlayContentHeader() {
  const { source, prNumber, loading, cached, reload, scoped } = usePrScope()
  const { setTab } = usePrOverlayNavigation()
  const { state } = usePrStateActions()
  const share = usePrShareActions()
  // These two entries are there in every state. The icon spins during any load, including a reload
  // over cached data, for which the row below shows no loader.
  const items: ActionMenuItem[] = [
    {
      id: 'refresh',
      icon: <RefreshCw className={loading ? 'motion-safe:animate-spin' : ''} />,
      label: t('Refresh'),
      onSelect: reload,
    },
    { id: 'copy-number', icon: <Hash />, label: t('Copy number'), onSelect: share.copyNumber },
  ]
  // `scoped` can be undefined, and then the entry is left out too. Selecting it just switches the
  // overlay's tab.
  if (scoped?.capabilities.reviewGuides)
    items.push({ id: 'guide', icon: <Route />, label: t('Review guide'), onSelect: () => setTab('guide') })
  // The loader needs `loading` without `cached`: it stands for a first load with nothing to show
  // yet. The two link buttons disappear together when there is no URL, because both act on it.
  return (
    <div className="flex min-w-0 flex-1 items-center gap-1">
      <PrStateMenu />
      <span className="min-w-0 truncate px-1 text-sm text-muted">
        {source?.repository} <span className="font-mono">#{prNumber}</span>
      </span>
      {loading && !cached && (
        <span role="status" aria-label={t('Loading the pull request…')} className="appears-late text-muted">
          <PixelLoader size="xs" />
        </span>
      )}
      {share.url && (
        <>
          <IconButton label={t('Copy link')} onPress={share.copyLink}>
            <Copy />
          </IconButton>
          <IconButton label={t('Open in browser')} onPress={share.openExternal}>
            <ExternalLink />
          </IconButton>
        </>
      )}
      <div className="ml-auto flex shrink-0 items-center gap-1">
        {(state === 'open' || state === 'draft') && <PrAutomationChip />}
        <PrCheckoutMenuButton />
        {state === 'open' && <MergeMethodMenu />}
        <ResponsiveActionMenu
          label={t('More actions')}
          sections={[{ id: 'more', items }]}
          trigger={
            <IconButton label={t('More actions')} tooltip={false}>
              <Ellipsis />
            </IconButton>
          }
        />
      </div>
    </div>
  )
}

export function PrStateMenu() {
  // The label falls back to the raw state, so a state `open` without a `statusLabel` is shown as
  // "open".
  const { state, tone, statusLabel = state, Icon, items, canChange, busy, run } = usePrStateActions()
  // Without a state there is nothing to name in the pill. The hook has to stay above this return,
  // since hooks must run in the same order on each render.
  if (!state) return null
  // Shared by the plain pill and the button, so that the look stays the same when `canChange`
  // flips.
  const look = `gap-1.5 rounded-full bg-default px-2.5 text-xs font-medium ${tone}`
  const content = (
    <>
      <Icon aria-hidden className="size-3.5 shrink-0" />
      <span className="truncate">{statusLabel}</span>
    </>
  )
  // A read-only pull request, or a state without actions, gets the same pill as plain text instead
  // of a menu that would be empty or unusable.
  if (!canChange) return <span className={`flex h-6 items-center ${look}`}>{content}</span>
  return (
    <ResponsiveActionMenu
      label={t('Change state')}
      placement="bottom start"
      sections={[
        {
          id: 'state',
          items: items.map(({ id, label, danger = false }) => ({
            id,
            danger,
            label: t(label),
            // `run` finds its handler by this id, so the menu entries must keep the ids from
            // `usePrStateActions`.
            onSelect: () => run(id),
          })),
        },
      ]}
      trigger={
        <Button
          size="sm"
          variant="ghost"
          isDisabled={busy}
          aria-label={`${statusLabel}, ${t('Change state')}`}
          className={`h-6 ${look}`}
        >
          {content}
          <ChevronDown />
        </Button>
      }
    />
  )
}

function PrCheckoutMenuButton() {
  const { available, busy, items } = usePrCheckoutMenu()
  // `busy` is a different case from this one: the button then stays in place, disabled, with a
  // loader instead of its icon.
  if (!available) return null
  return (
    <ResponsiveActionMenu
      label={t('Check out')}
      sections={[{ id: 'checkout', items }]}
      menuClassName="max-w-80"
      trigger={
        <IconButton label={t('Check out')} tooltip={false} isDisabled={busy}>
          {busy ? <PixelLoader size="xs" /> : <FolderDown />}
        </IconButton>
      }
    />
  )
}

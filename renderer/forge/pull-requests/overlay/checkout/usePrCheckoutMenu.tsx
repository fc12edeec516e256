/*
 * Turns the state from `usePrCheckout` into menu items. The two checkouts are in the list even
 * when blocked, with a translated reason, while the items that need a worktree are added only if
 * there is one to use. While a checkout of this pull request runs, all items are disabled.
 */
import { AppWindow, FolderGit2, FolderOpen, GitBranch } from 'lucide-react'
import { t } from '../../../../frame/text/t.ts'
import type { ActionMenuItem } from '../../parts/ResponsiveActionMenu.tsx'
import { CHECKOUT_REASONS, type CheckoutReason } from './checkoutAvailability.ts'
import { usePrCheckout } from './usePrCheckout.ts'

/** The menu with all kinds of checkout. Blocked ones show the reason. */
export function usePrCheckoutMenu() {
  const checkout = usePrCheckout()
  const { availability, busy, project } = checkout
  // Undefined stays undefined, so an available item has no reason.
  const because = (reason: CheckoutReason | undefined) => reason && t(CHECKOUT_REASONS[reason])
  const items: ActionMenuItem[] = [
    {
      id: 'new-worktree',
      icon: <FolderGit2 />,
      label: t('Check out in a new worktree'),
      reason: because(availability.newWorktree),
      onSelect: () => void checkout.checkoutInNewWorktree(),
    },
    {
      id: 'repository',
      icon: <GitBranch />,
      label: t('Switch the project to this branch'),
      reason: because(availability.inRepository),
      onSelect: () => void checkout.checkoutInRepository(),
    },
  ]
  if (availability.existingWorktree) {
    // Goes first, before the ways to make a new checkout. With everything present, the order is
    // open existing, new worktree, switch the project, start a thread.
    items.unshift({
      id: 'open-existing',
      icon: <FolderOpen />,
      label: t('Review in its worktree'),
      reason: because(availability.openExisting),
      onSelect: checkout.openExistingWorktree,
    })
  }
  if (checkout.canOpenInApp) {
    items.push({
      id: 'open-app',
      icon: <AppWindow />,
      label: t('Start a thread in the worktree'),
      onSelect: checkout.openWorktreeInApp,
    })
  }
  // `busy` names the kind that is running, but either kind locks the whole menu.
  const isBusy = busy !== null
  return {
    available: project !== undefined,
    busy: isBusy,
    items: items.map((item) => ({ ...item, disabled: isBusy })),
  }
}

/*
 * Draws the buttons, marks and times at the end of a sidebar row. The panel and git controls take
 * a checkout, read the state of both the project and the worktree, and let `ofCheckout` pick the
 * one that applies. The files and terminal buttons then go through one shared button that handles
 * both the press and the drag. The time and the remove button take a `hostKey` instead, because
 * the clock and the right to change things depend on the host.
 */
import {
  Archive,
  Check,
  ChevronRight,
  FolderTree,
  LoaderCircle,
  MessageCircleQuestion,
  Trash2,
} from 'lucide-react'
import { type ComponentProps, type ReactNode, useId } from 'react'
import { useSharedSettingsStore } from '../../contracts/settings/sharedSettingsStore.ts'
import { useReadOnlyReason } from '../../projects/machines/useHostRight.ts'
import { RelativeTime } from '../../frame/controls/RelativeTime.tsx'
import { t } from '../../frame/text/t.ts'
import { toOwnIso } from '../../runtime/connections/hostClocks.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { useAreaDraggable } from '../../shell/drag/useDragMember.ts'
import {
  useProjectFilesPanelShown,
  useProjectGitReviewShown,
  useProjectHasTerminalTabs,
  useProjectTerminalShown,
  useProjectTerminalStreaming,
  useWorktreeFilesPanelShown,
  useWorktreeGitReviewShown,
  useWorktreeHasTerminalTabs,
  useWorktreeTerminalShown,
  useWorktreeTerminalStreaming,
} from '../../state/selectors/panels.ts'
import { openFilesPanel } from '../../threads/actions/panels/openFilesPanel.ts'
import { openProjectTerminal } from '../../threads/actions/terminals/projectTerminal.ts'
import { SidebarGitBadge } from '../gitControls/SidebarGitBadge.tsx'
import { SidebarSyncButton } from '../gitControls/SidebarSyncButton.tsx'
import { RowControl, type RowControlProps } from '../RowControl.tsx'

/** A project's own folder, or one of its worktrees. `name` is what the user calls it. */
export type Checkout = { projectId: string; worktreePath?: string | undefined; name: string }

/** Opens a panel when the user presses the button or drags it onto the main area. */
function SidebarPanelButton({
  panel,
  checkout,
  ...props
}: RowControlProps & { panel: 'files' | 'terminal'; checkout: Checkout }) {
  const { projectId, worktreePath } = checkout
  // `useId` keeps the ids apart when the same panel of the same checkout has more than one button
  // on the page. The id doesn't say which checkout is dragged, so `data` carries the project and
  // the path.
  const { ref } = useAreaDraggable({
    id: `sidebar-panel:${panel}:${useId()}`,
    type: 'sidebar-panel',
    data: { type: 'sidebar-panel', panel, projectId, worktreePath },
  })
  // Both functions take the same arguments, so one press handler serves both panels. The caller's
  // props are spread after `ref` and `onClick`, so an `onClick` among them would replace the one
  // that opens the panel.
  const open = panel === 'files' ? openFilesPanel : openProjectTerminal
  return (
    <RowControl
      ref={ref}
      onClick={() => open(projectId, worktreePath, { toggleCloseIfActive: true })}
      {...props}
    />
  )
}

export function FilesButton(checkout: Checkout) {
  // Both hooks run for every checkout, since React needs the same hooks in the same order on each
  // render. For a project's own folder the worktree hook gets an undefined path and its answer is
  // dropped.
  const isShown = ofCheckout(
    checkout,
    useProjectFilesPanelShown(checkout.projectId),
    useWorktreeFilesPanelShown(checkout.projectId, checkout.worktreePath),
  )
  const label = t('Files in {name}', { name: checkout.name })
  // `isShown || undefined` leaves the attribute out when the panel is hidden. React would write a
  // plain false as `data-shown="false"`, which a selector for `[data-shown]` still matches.
  return (
    <SidebarPanelButton
      panel="files"
      checkout={checkout}
      label={label}
      isAlwaysShown={isShown}
      data-shown={isShown || undefined}
    >
      <FolderTree />
    </SidebarPanelButton>
  )
}

export function TerminalButton(checkout: Checkout) {
  const { projectId, worktreePath, name } = checkout
  const isShown = ofCheckout(
    checkout,
    useProjectTerminalShown(projectId),
    useWorktreeTerminalShown(projectId, worktreePath),
  )
  // Open tabs keep the button visible even while the terminal is hidden. With tabs but no shown
  // panel, `isAlwaysShown` is true and `data-shown` is left out.
  const hasTabs = ofCheckout(
    checkout,
    useProjectHasTerminalTabs(projectId),
    useWorktreeHasTerminalTabs(projectId, worktreePath),
  )
  const isBusy = ofCheckout(
    checkout,
    useProjectTerminalStreaming(projectId),
    useWorktreeTerminalStreaming(projectId, worktreePath),
  )
  const label = t('Terminal in {name}', { name })
  return (
    <SidebarPanelButton
      panel="terminal"
      checkout={checkout}
      label={label}
      isAlwaysShown={isShown || hasTabs}
      data-shown={isShown || undefined}
    >
      <TerminalCursorIcon isBusy={isBusy} />
    </SidebarPanelButton>
  )
}

/**
 * In the compact layout the sync button is left out, and the badge remains as the way to
 * `onReview`.
 */
export function GitControls({ onReview, ...checkout }: Checkout & { onReview: () => void }) {
  const { projectId, worktreePath, name } = checkout
  const isCompact = useCompactLayout()
  const isActive = ofCheckout(
    checkout,
    useProjectGitReviewShown(projectId),
    useWorktreeGitReviewShown(projectId, worktreePath),
  )
  const scope = { projectId, worktreePath }
  return (
    <>
      {!isCompact && <SidebarSyncButton {...scope} />}
      <SidebarGitBadge
        {...scope}
        projectName={name}
        isActive={isActive}
        fallbackToWorktreeIcon
        onPress={onReview}
      />
    </>
  )
}

/**
 * Takes two finished values rather than functions, because the callers get them from hooks, which
 * can't be called inside a condition.
 */
const ofCheckout = ({ worktreePath }: Checkout, ofProject: boolean, ofWorktree: boolean) =>
  worktreePath ? ofWorktree : ofProject

/**
 * The last path is the cursor, the only part that moves while the terminal is busy. `motion-safe`
 * keeps it still for users who prefer reduced motion. The icon is hidden from screen readers, so
 * the control around it needs a label.
 */
export function TerminalCursorIcon({ isBusy }: { isBusy: boolean }) {
  return (
    <svg
      aria-hidden
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth={1.5}
      strokeLinecap="round"
      strokeLinejoin="round"
    >
      <rect x={3} y={3} width={18} height={18} rx={2} />
      <path d="m7 11 2-2-2-2" />
      <path
        d="M11 13h4"
        className={isBusy ? 'motion-safe:animate-[terminal-cursor-breath_1s_ease-in-out_infinite]' : ''}
      />
    </svg>
  )
}

/**
 * Shows a time. While the user hovers over the row, shows the button in `children` instead, except on a
 * phone. The time is from the clock of the host `hostKey`, so it is converted to this device's clock.
 */
export function TimeSlot({
  iso,
  hostKey,
  children,
}: {
  iso: string
  hostKey: string | undefined
  children?: ReactNode
}) {
  // The hook comes first in the expression, so it runs on each render. `button` is also falsy
  // without children, and then the time keeps no hover class, so it doesn't vanish with nothing to
  // take its place.
  const button = !useCompactLayout() && children
  return (
    <span className="flex min-w-6 shrink-0 items-center justify-end">
      <RelativeTime
        iso={toOwnIso(hostKey, iso)}
        className={`ps-1 pe-0.5 tabular-nums ${button ? 'sidebar-row__off-hover' : ''}`}
      />
      {button}
    </span>
  )
}

export const useRemovesByDeleting = () =>
  useSharedSettingsStore((settings) => settings.threadRemoveAction === 'delete')

/**
 * The button that deletes or archives a row. Hidden if this device can't change anything on the row's host
 * (`hostKey`).
 */
export function RemoveButton({
  name,
  deletes,
  hostKey,
  ...props
}: ComponentProps<'button'> & { name: string; deletes: boolean; hostKey: string | undefined }) {
  // Only the presence of a reason counts here; its text isn't shown.
  if (useReadOnlyReason(hostKey)) return null
  // The spread props come last, so a `className` from the caller replaces the hover colour instead
  // of adding to it.
  const label = deletes ? t('Delete {name}', { name }) : t('Archive {name}', { name })
  return (
    <RowControl label={label} className={deletes ? 'hover:text-danger' : 'hover:text-warning'} {...props}>
      {deletes ? <Trash2 /> : <Archive />}
    </RowControl>
  )
}

/**
 * Hidden from screen readers, so the element around it has to tell them whether the row is open.
 */
export function Chevron({ isOpen }: { isOpen: boolean }) {
  return (
    <ChevronRight
      aria-hidden
      className={`size-3.5 transition-transform motion-reduce:transition-none ${isOpen ? 'rotate-90' : ''}`}
    />
  )
}

/**
 * The dot has no text, so the role and the label are what a screen reader can announce.
 */
export const DraftDot = () => (
  <span role="img" aria-label={t('Unsent draft')} className="mx-1 size-1.5 shrink-0 rounded-full bg-accent" />
)

/**
 * Shows that the agent is working. Only for users who can't see the animation of the thread's icon, because
 * they use a screen reader, reduced motion or forced colours.
 */
export const WorkingMark = () => (
  <LoaderCircle
    role="img"
    aria-label={t('Working')}
    className="sr-only size-3.5 motion-reduce:not-sr-only forced-colors:not-sr-only"
  />
)

export const WaitingMark = () => (
  <MessageCircleQuestion
    role="img"
    aria-label={t('Waiting for you')}
    className="size-3.5 shrink-0 text-warning"
  />
)

export const DoneMark = () => <Check role="img" aria-label={t('Done')} className="size-3.5 shrink-0" />

/**
 * Returns class names, not words to show.
 */
export const doneText = (isDone: boolean) => (isDone ? 'text-muted line-through' : '')

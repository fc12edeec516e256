/*
 * Shows the button for the selected branch and the menu that opens from it. The list itself is in
 * a panel whose code is loaded on demand, and this component passes its own props on to it. It
 * also owns the state that must outlast the panel: whether the menu is open, which branch is being
 * deleted and whether changes are being moved. Closing goes through `changeOpen`, from the menu
 * surface as well as from the panel, so that the focus returns to where the context sends it.
 */
import { FolderGit2, GitBranch } from 'lucide-react'
import { cloneElement, type ReactElement, Suspense, use, useState } from 'react'
import { PickerTrigger } from '../../agents/controls/PickerTrigger.tsx'
import {
  ResponsiveMenuSurface,
  type ResponsiveMenuSurfaceProps,
} from '../../frame/controls/ResponsiveMenuSurface.tsx'
import { useResponsiveMenuMode } from '../../frame/controls/useResponsiveMenuMode.ts'
import { createDeferredComponent } from '../../shell/deferred/createDeferredComponent.tsx'
import { msg, t } from '../../frame/text/t.ts'
import { ReturnFocusContext } from '../controls/focusPrompt.ts'
import type { BranchPickerPanelProps } from './BranchPickerPanel.tsx'

export type BranchSelection = {
  branch: string
  baseBranch?: string
  isWorktree: boolean
  worktreePath?: string
}

export type BranchPickerProps = {
  projectId: string
  currentBranch: string
  value: string
  isWorktree?: boolean
  baseBranch?: string | undefined
  /** Whether the next thread gets a new worktree that starts from the selected branch. */
  worktreeMode?: boolean
  onWorktreeModeChange?: (isOn: boolean) => void
  onSelect?: (selection: BranchSelection) => void
  /** Checks out a branch. Returns whether that succeeded, and shows the error itself if not. */
  onSwitchBranch?: (branch: string, createNew: boolean) => Promise<boolean>
  /**
   * Here, this affects only the built-in button. A custom `trigger` has to bring its own disabled
   * state, and likewise its own class and icon.
   */
  isDisabled?: boolean
  /** The button that opens the picker. Must be a `Button` or `IconButton`, because it gets an `onPress`. */
  trigger?: ReactElement<{ onPress?: () => void }>
  hideWorktreeToggle?: boolean
  showMoveBranchAction?: boolean
  popoverPlacement?: ResponsiveMenuSurfaceProps['placement']
  forceHideLabel?: boolean
  /**
   * Any number turns on hiding the label when the row wraps, including 0, because the check is
   * against undefined.
   */
  collapseTier?: number
  iconOnly?: boolean
  /**
   * Has no effect together with `iconOnly`, which would otherwise leave the button empty.
   */
  hideTriggerIcon?: boolean
  className?: string
  onOpenPrReview?: (branch: string, prNumber: number, worktreePath?: string) => void
  /** Only selects a branch: hides pins, deletion, badges and the footer. */
  selectionOnly?: boolean
  defaultWorktreeBranch?: string | undefined
  onDefaultWorktreeBranchChange?: (branch: string | undefined) => void
}

/**
 * The panel is imported only as a type at the top, so its code stays out of the initial bundle
 * until this import runs. Until then, the `Suspense` without a fallback shows nothing in the menu.
 */
const DeferredPanel = createDeferredComponent<BranchPickerPanelProps>(
  async () => (await import('./BranchPickerPanel.tsx')).BranchPickerPanel,
)

export function BranchPicker(props: BranchPickerProps) {
  const { worktreeMode, collapseTier, forceHideLabel, trigger } = props
  const [isOpen, setOpen] = useState(false)
  // Keep this state here, because the panel may close before a branch is deleted or its changes are moved.
  const [deletingBranch, setDeletingBranch] = useState<string>()
  const [isMoving, setMoving] = useState(false)
  const { mobile } = useResponsiveMenuMode()
  const label = t('Branch')
  const returnFocus = use(ReturnFocusContext)
  // A custom `trigger` gets this as its `onPress` only in the mobile mode, where it replaces the
  // handler the element already has. Otherwise the element is passed to the surface unchanged.
  const open = () => setOpen(true)
  // Use this for closing, not `setOpen` alone, or the focus isn't given back. Opening needs no
  // such step.
  function changeOpen(opens: boolean): void {
    setOpen(opens)
    if (!opens) returnFocus()
  }
  // The folder marks an existing worktree. In `worktreeMode` the value is the branch that a new
  // worktree starts from, so the branch icon is shown even if `isWorktree` is set.
  const Icon = props.isWorktree && !worktreeMode ? FolderGit2 : GitBranch
  return (
    <>
      {worktreeMode && !trigger && (
        <span data-collapse-tier={collapseTier} className="quorvane-composer-label-hideable text-muted">
          {t(msg('from', 'before the branch that a new worktree starts from'))}
        </span>
      )}
      <ResponsiveMenuSurface
        isPicker
        isOpen={isOpen}
        onOpenChange={changeOpen}
        label={label}
        placement={props.popoverPlacement ?? 'top'}
        contentClassName="w-80"
        dialogClassName="flex max-h-96 flex-col p-0"
        trigger={
          (trigger && mobile ? cloneElement(trigger, { onPress: open }) : trigger) ?? (
            <PickerTrigger
              appearance="composer"
              label={label}
              text={props.value}
              tooltip={props.value}
              icon={(props.iconOnly || !props.hideTriggerIcon) && <Icon />}
              iconOnly={props.iconOnly}
              isDisabled={props.isDisabled}
              className={`min-w-0 shrink ${props.className ?? ''}`}
              collapse={{
                hideLabelOnWrap: collapseTier !== undefined || forceHideLabel,
                collapseTier,
                forceHideLabel,
              }}
              onOpen={open}
            />
          )
        }
      >
        <Suspense>
          <DeferredPanel
            {...props}
            {...{ deletingBranch, setDeletingBranch, isMoving, setMoving }}
            onClose={() => changeOpen(false)}
          />
        </Suspense>
      </ResponsiveMenuSurface>
    </>
  )
}

/*
 * Lets the user choose where a new thread works: in the project folder, in a new worktree or on a
 * selected branch. The state belongs to the worktree object that is passed in. The components here
 * only show it and report changes back, and they keep nothing but whether the menu is open. The
 * place control has two forms, a button that toggles and a menu, depending on how many places
 * there are to choose from. Both give the focus back to the prompt after use, except when the
 * button was pressed without a mouse.
 */
import { Folder, FolderGit2 } from 'lucide-react'
import { use, useState } from 'react'
import { PickerTrigger } from '../../agents/controls/PickerTrigger.tsx'
import { switchBranch } from '../../git/actions/switchBranch.ts'
import { BranchPicker } from '../../composer/branches/BranchPicker.tsx'
import { ReturnFocusContext } from '../../composer/controls/focusPrompt.ts'
import type { Project } from '../../contracts/records/projects/project.ts'
import { Button } from '../../frame/controls/Button.tsx'
import { OptionChoice } from '../../frame/controls/optionLists.tsx'
import { ResponsiveMenuSurface } from '../../frame/controls/ResponsiveMenuSurface.tsx'
import { useResponsiveMenuMode } from '../../frame/controls/useResponsiveMenuMode.ts'
import { t } from '../../frame/text/t.ts'
import { setProjectWorktreeBaseBranch } from '../../threads/actions/projects/projectSettings.ts'
import type { WorktreeMode } from './useDraftSelection.ts'
import type { DraftWorktree } from './useDraftWorktree.ts'

export function DraftWorktreeControls({ project, worktree }: { project: Project; worktree: DraftWorktree }) {
  const { mode, branch, currentBranch } = worktree
  // Renders nothing at all, not even an empty element, so that the wrapper in the composer counts
  // as empty and is hidden.
  if (!worktree.isAvailable) return null
  return (
    <>
      {!worktree.isExperiment && (
        <WorktreeModeMenu
          mode={mode}
          isInWorktree={worktree.existing !== undefined}
          canBringChanges={worktree.hasChanges}
          onChange={worktree.changeMode}
        />
      )}
      {branch && (
        <BranchPicker
          projectId={project.id}
          currentBranch={currentBranch ?? ''}
          value={branch}
          isWorktree={worktree.existing !== undefined}
          worktreeMode={mode !== 'none' || worktree.isExperiment}
          hideWorktreeToggle
          showMoveBranchAction={worktree.hasChanges}
          collapseTier={3}
          defaultWorktreeBranch={project.worktreeBaseBranch}
          onDefaultWorktreeBranchChange={(name) => setProjectWorktreeBaseBranch(project.id, name)}
          onWorktreeModeChange={(isOn) => worktree.changeMode(isOn ? 'new' : 'none')}
          onSelect={worktree.choose}
          onSwitchBranch={(name, createNew) => switchBranch(project.id, name, createNew)}
        />
      )}
    </>
  )
}

type MenuProps = {
  mode: WorktreeMode
  /** Whether the user has selected an existing worktree in the branch picker. */
  isInWorktree: boolean
  /**
   * Adds the third option, a new worktree that takes the uncommitted changes along.
   */
  canBringChanges: boolean
  onChange: (mode: WorktreeMode) => void
}

function WorktreeModeMenu({ mode, isInWorktree, canBringChanges, onChange }: MenuProps) {
  const [isOpen, setOpen] = useState(false)
  const { mobile } = useResponsiveMenuMode()
  // Read before the early return below, because both forms of the control use it.
  const returnFocus = use(ReturnFocusContext)
  function changeOpen(opens: boolean): void {
    setOpen(opens)
    // Covers each way of closing, with or without a choice. Opening must not call this, or the
    // focus would leave the menu at once.
    if (!opens) returnFocus()
  }
  // Also begins the accessible name, followed by the current place, as in 'Where the thread works:
  // Project folder'. The browser tests find the button by this full name.
  const label = t('Where the thread works')
  // The order matters. The first entry is the fallback for an unknown mode, and the last one is
  // cut off when there are no changes to bring along.
  const options = [
    {
      id: 'none',
      icon: <Folder className="size-4" />,
      label: t('Project folder'),
      hint: t('Changes the files that you have open'),
    },
    {
      id: 'new',
      icon: <FolderGit2 className="size-4" />,
      label: t('New worktree'),
      hint: t('Works separately, on its own branch'),
    },
    {
      id: 'new-with-changes',
      icon: <FolderGit2 className="size-4" />,
      label: t('New worktree with changes'),
      hint: t('Includes your uncommitted changes'),
    },
  ] as const
  // An existing worktree matches none of the three options. Its id is undefined, so the menu marks
  // no entry as selected while the trigger shows 'Worktree'.
  const current = isInWorktree
    ? { id: undefined, icon: <FolderGit2 className="size-4" />, label: t('Worktree') }
    : (options.find(({ id }) => id === mode) ?? options[0])

  // Without changes, only the project folder and a new worktree remain, and a button can switch
  // between two. A user in an existing worktree gets the menu, because there are then two ways
  // out, which one press couldn't tell apart.
  if (!canBringChanges && !isInWorktree) {
    return (
      <Button
        variant="ghost"
        aria-label={`${label}: ${current.label}`}
        aria-pressed={mode !== 'none'}
        className="quorvane-composer-menu gap-1.5 px-2 font-normal"
        onPress={({ pointerType }) => {
          // Each mode other than 'none' leads back to 'none'. A draft in 'new-with-changes' whose
          // changes have since disappeared therefore returns to the project folder with one press.
          onChange(mode === 'none' ? 'new' : 'none')
          // After a mouse click, return the focus to the prompt. Keyboard users expect to stay in the
          // toolbar.
          if (pointerType === 'mouse') returnFocus()
        }}
      >
        {current.icon}
        <span data-collapse-tier={2} className="quorvane-composer-label-hideable">
          {current.label}
        </span>
      </Button>
    )
  }
  return (
    <ResponsiveMenuSurface
      isPicker
      isOpen={isOpen}
      onOpenChange={changeOpen}
      label={label}
      dialogClassName="p-0"
      trigger={
        <PickerTrigger
          appearance="composer"
          label={label}
          text={current.label}
          icon={current.icon}
          collapse={{ hideLabelOnWrap: true, collapseTier: 2 }}
          onOpen={() => setOpen(true)}
        />
      }
    >
      <OptionChoice
        inSheet={mobile}
        label={label}
        options={canBringChanges ? options : options.slice(0, 2)}
        value={current.id}
        onSelect={(id) => {
          // Calls changeOpen and not setOpen, so that the focus also returns after a choice. The
          // cast relies on the option ids above being the mode names.
          changeOpen(false)
          onChange(id as WorktreeMode)
        }}
      />
    </ResponsiveMenuSurface>
  )
}

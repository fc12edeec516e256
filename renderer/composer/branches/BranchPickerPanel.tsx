/*
 * Draws the inside of the branch picker: a search field, the branch rows and a footer for creating
 * branches and working with worktrees. The search text and the git store yield the items, from
 * which the panel derives the selected and the active branch. The keyboard and the pointer both
 * set `moved`, so they share one active row. Choosing a branch reports it through `onSelect` and
 * then closes the panel. Deleting and moving close the panel first and go on without it, with
 * their progress kept by the parent.
 */
import { FolderGit2, Plus } from 'lucide-react'
import { type KeyboardEvent, useEffect, useId, useMemo, useRef, useState } from 'react'
import { isComposing } from '../../frame/util/isComposing.ts'
import { findExperimentByWorktree } from '../../state/app/useExperimentsStore.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { OptionToggleRow } from '../../frame/controls/optionLists.tsx'
import { SearchField } from '../../frame/controls/SearchField.tsx'
import { useMenuSearchFocus } from '../../frame/controls/useMenuSearchFocus.ts'
import { useResponsiveMenuMode } from '../../frame/controls/useResponsiveMenuMode.ts'
import { t } from '../../frame/text/t.ts'
import { useAppStore } from '../../state/app/store.ts'
import { branchPrKey } from '../../state/git/prKeys.ts'
import { useGitStatusStore } from '../../state/git/useGitStatusStore.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { useProject } from '../../state/selectors/records.ts'
import { toggleProjectPinnedBranch } from '../../threads/actions/projects/projectSettings.ts'
import { deleteBranchOrWorktree, moveBranchToWorktree, refreshProjectBranches } from './branchActions.ts'
import type { BranchPickerProps } from './BranchPicker.tsx'
import { BranchPickerList } from './BranchPickerList.tsx'
import { BranchPickerRow } from './BranchPickerRow.tsx'
import { listPickerBranches, threadsOnBranch } from './listPickerBranches.ts'

/**
 * The parent holds the progress of a deletion or a move, because both outlive this panel: it calls
 * `onClose` before it starts them. When the picker is opened again, the new panel still shows what
 * is running.
 */
export type BranchPickerPanelProps = BranchPickerProps & {
  deletingBranch: string | undefined
  setDeletingBranch: (branch: string | undefined) => void
  isMoving: boolean
  setMoving: (isMoving: boolean) => void
  onClose: () => void
}

/**
 * The content of the branch picker, mounted each time the picker opens. The focus stays in the search field,
 * which also handles the keys for the list.
 */
export function BranchPickerPanel(props: BranchPickerPanelProps) {
  const { projectId, currentBranch, worktreeMode, selectionOnly, onSelect, onClose } = props
  const { mobile } = useResponsiveMenuMode()
  // The list builds the id of each option as this id, a hyphen and the branch name.
  // `aria-activedescendant` below must follow the same pattern, or screen readers won't find the
  // active option.
  const listboxId = useId()
  const field = useRef<HTMLInputElement>(null)
  const composedEnterAt = useRef(0)
  const [search, setSearch] = useState('')
  // The branch last reached with the arrow keys or the mouse, undefined until then. It isn't reset
  // when the search hides that branch, so the branch becomes active again once the search shows
  // it.
  const [moved, setMoved] = useState<string>()
  useMenuSearchFocus(true, mobile, field)
  // Reads the branches again on opening, while the list already shows what the store has. A failed
  // read leaves that list in place.
  useEffect(() => {
    if (!selectionOnly) ignoreFailure(refreshProjectBranches(projectId))
  }, [projectId, selectionOnly])

  const { isLoading, items, pinned, worktreePaths, threads } = useBranchPickerItems(projectId, search)
  // Headers are left out, so the arrow keys step from branch to branch across sections.
  const names = items.flatMap((item) => (item.type === 'branch' ? item.id : []))
  const isWorktreeContext = props.isWorktree || worktreeMode
  // For a worktree, the check mark belongs to the branch it starts from, not to `value`. Without a
  // base branch, `value` is used here too.
  const selected = (isWorktreeContext && props.baseBranch) || props.value
  // Takes the first of these that the search still shows: the branch moved to, the selected one,
  // the top one. With `moved` = "b", `selected` = "a" and a search that leaves "a" and "c", "a" is
  // active. It is undefined only if no branch is left.
  const active = [moved, selected].find((name) => name && names.includes(name)) ?? names[0]

  // Worktree mode comes first: even if the branch has a worktree, the selection then carries no
  // `worktreePath`. Otherwise a branch with a worktree selects that worktree, without switching
  // branches. Only the last case switches, and not if the branch is already the current one. The
  // switch isn't awaited, so the selection is reported and the panel closes at once.
  function choose(branch: string): void {
    const worktreePath = worktreePaths.get(branch)
    if (worktreeMode) onSelect?.({ branch, baseBranch: branch, isWorktree: true })
    else if (worktreePath) onSelect?.({ branch, baseBranch: branch, isWorktree: true, worktreePath })
    else {
      if (branch !== currentBranch) void props.onSwitchBranch?.(branch, false)
      onSelect?.({ branch, isWorktree: false })
    }
    onClose()
  }

  function handleSearchKey(event: KeyboardEvent): void {
    const { key, timeStamp } = event
    // Keeps the keys from handlers further out, except for Tab, which they may need for moving the
    // focus.
    if (key !== 'Tab') event.stopPropagation()
    // Some browsers send the Enter that confirms IME input twice, with the same timestamp. Remember it, to
    // ignore the second one.
    if (isComposing(event) && key === 'Enter') composedEnterAt.current = timeStamp
    if (isComposing(event) || (key === 'Enter' && timeStamp === composedEnterAt.current)) return
    // This comes before the check for an active branch, so that Escape also closes the picker when
    // the search finds nothing.
    if (key === 'Escape') return onClose()
    const step = { ArrowDown: 1, ArrowUp: -1 }[key]
    const isPlain = !(event.ctrlKey || event.metaKey || event.altKey || event.shiftKey)
    // Arrows with a modifier keep their meaning in the text field, such as selecting text with
    // Shift. Enter counts with or without modifiers.
    if (!active || !(key === 'Enter' || (step && isPlain))) return
    event.preventDefault()
    // Wraps around at both ends. With three names, down from index 2 gives 3 % 3 = 0, the first.
    // Up from index 0 gives -1 % 3 = -1, which `at` reads as the last.
    if (step) setMoved(names.at((names.indexOf(active) + step) % names.length))
    else choose(active)
  }

  // A handler from the parent takes the place of the panel store. Without one, the review is tied
  // to the worktree if the branch has one, otherwise to the key of the branch's pull request.
  function openPullRequest(branch: string, prNumber: number, worktreePath: string | undefined): void {
    onClose()
    if (props.onOpenPrReview) return props.onOpenPrReview(branch, prNumber, worktreePath)
    const place = worktreePath ? { worktreePath } : { prKey: branchPrKey(projectId, branch) }
    usePanelStore.getState().setPrReviewContext({ projectId, prNumber, ...place })
  }

  return (
    <>
      <SearchField
        ref={field}
        role="combobox"
        label={t('Search branches')}
        aria-expanded={active !== undefined}
        aria-controls={active && listboxId}
        aria-activedescendant={active && `${listboxId}-${active}`}
        className="m-1 shrink-0"
        value={search}
        onChange={setSearch}
        onKeyDown={handleSearchKey}
      />
      <BranchPickerList
        listboxId={listboxId}
        isLoading={isLoading}
        items={items}
        selected={selected}
        active={mobile && !moved ? undefined : active}
        onActiveChange={setMoved}
        onSelect={choose}
      >
        {(branch, optionProps) => {
          const { name } = branch
          // The map is keyed by local branch names. A remote branch must not pick up the worktree
          // of a local branch with the same name.
          const worktreePath = branch.isRemote ? undefined : worktreePaths.get(name)
          // Archived threads stay in here for the deletion, which must know about them too. The
          // row gets only the others.
          const own = threadsOnBranch(threads, name, worktreePaths)
          // Don't offer to delete the worktrees of an experiment, which removes them itself.
          const isOfExperiment = findExperimentByWorktree(projectId, worktreePath) !== undefined
          const canDelete = name !== currentBranch && !(mobile && worktreePath) && !isOfExperiment
          const isDefault = name === props.defaultWorktreeBranch
          const { onDefaultWorktreeBranchChange: setDefault } = props
          // The branch is marked as deleting only when `deleteBranchOrWorktree` calls back, which
          // for a plain branch is after the user has confirmed. `finally` removes the mark after a
          // refusal or a failure as well.
          function remove() {
            onClose()
            const deletion = { branch, worktreePath, threads: own }
            void deleteBranchOrWorktree(projectId, deletion, () => props.setDeletingBranch(name)).finally(
              () => props.setDeletingBranch(undefined),
            )
          }
          return (
            <BranchPickerRow
              {...{ branch, optionProps, projectId, worktreePath, selectionOnly }}
              threads={own.filter(({ archived }) => !archived)}
              isCurrent={name === currentBranch}
              isSelected={name === selected}
              isDeleting={name === props.deletingBranch}
              isPinned={pinned.includes(name)}
              isWorktreeDefault={isDefault}
              onToggleDefault={
                isWorktreeContext && setDefault ? () => setDefault(isDefault ? undefined : name) : undefined
              }
              onTogglePinned={() => toggleProjectPinnedBranch(projectId, name)}
              onDelete={canDelete ? remove : undefined}
              onOpenPrReview={(prNumber) => openPullRequest(name, prNumber, worktreePath)}
            />
          )
        }}
      </BranchPickerList>
      {!selectionOnly && (
        <BranchPickerFooter
          {...props}
          worktreePaths={worktreePaths}
          // Use the search text as the name of a new branch if no branch matches.
          missingBranch={items.length > 0 ? '' : search.trim()}
          onLeave={() => field.current?.focus()}
        />
      )}
    </>
  )
}

/**
 * One shared array, because a new `[]` on each render would make `useMemo` below compute the items
 * again each time.
 */
const nonePinned: string[] = []

function useBranchPickerItems(projectId: string, search: string) {
  const pinned = useProject(projectId)?.pinnedBranches ?? nonePinned
  // Undefined until the branches of the project have been read, which is what `isLoading` reports.
  // An empty search result is therefore not taken for loading.
  const list = useGitStatusStore((git) => git.branches[projectId])
  const worktrees = useGitStatusStore((git) => git.worktrees[projectId])
  // Selects the whole array and filters it below. A selector that filtered would return a new
  // array on each call, which the store would take for a change.
  const threads = useAppStore((state) => state.threads)
  // The main worktree gets no path here, so a branch checked out there is treated as a plain
  // branch. Worktrees without a branch are skipped, and the map is empty while the worktrees are
  // unknown.
  return {
    pinned,
    isLoading: list === undefined,
    items: useMemo(() => listPickerBranches(list, pinned, search), [list, pinned, search]),
    worktreePaths: new Map(
      worktrees?.flatMap(({ branch, path, isMain }) => (branch && !isMain ? [[branch, path] as const] : [])),
    ),
    threads: threads.filter((thread) => thread.projectId === projectId),
  }
}

const FOOTER_ROW =
  'flex min-h-row w-full items-center gap-2 rounded-md px-2 py-1 text-start outline-focus hover:bg-default focus-visible:outline-2 disabled:opacity-45'

function BranchPickerFooter(
  props: BranchPickerPanelProps & {
    worktreePaths: Map<string, string>
    missingBranch: string
    onLeave: () => void
  },
) {
  const { onSelect, onClose, baseBranch } = props
  const { mobile } = useResponsiveMenuMode()
  // Undefined shows the button, a string shows the input. An empty string therefore still means an
  // open input.
  const [newName, setNewName] = useState<string>()
  const [isCreating, setCreating] = useState(false)

  function handleNameKey(event: KeyboardEvent): void {
    if (event.key !== 'Tab') event.stopPropagation()
    if (isComposing(event)) return
    const branch = newName?.trim()
    // Puts the button back and returns the focus to the search field. Since the event was stopped
    // above, Escape here doesn't reach handlers further out that might close the picker.
    if (event.key === 'Escape') {
      setNewName(undefined)
      props.onLeave()
    }
    if (event.key !== 'Enter' || !branch) return
    event.preventDefault()
    // The input is only read-only during creation and still receives keys, so a second Enter must
    // not start another creation.
    if (!isCreating) void create(branch)
  }

  // Only an explicit `false` counts as failure; without an `onSwitchBranch` handler the result is
  // undefined and the selection goes ahead. Worktree mode is turned off before the new branch is
  // selected as a plain one.
  async function create(branch: string): Promise<void> {
    setCreating(true)
    const isDone = await props.onSwitchBranch?.(branch, true)
    setCreating(false)
    // If the branch couldn't be created, keep its name in the field, so that the user can correct it.
    if (isDone === false) return
    props.onWorktreeModeChange?.(false)
    onSelect?.({ branch, isWorktree: false })
    onClose()
  }

  // Turning the mode on selects a new worktree based on the current base branch, or on `value`
  // without one. Turning it off changes the selection only if a worktree with a base branch was
  // selected. With the base "main", that gives the existing worktree of "main" if there is one,
  // otherwise "main" as a plain branch. The picker stays open.
  function switchWorktreeMode(isOn: boolean): void {
    props.onWorktreeModeChange?.(isOn)
    const branch = baseBranch ?? props.value
    const worktreePath = props.worktreePaths.get(branch)
    if (isOn) return onSelect?.({ branch, baseBranch: branch, isWorktree: true })
    if (!props.isWorktree || !baseBranch) return
    onSelect?.(
      worktreePath ? { branch, baseBranch, isWorktree: true, worktreePath } : { branch, isWorktree: false },
    )
  }

  // The flag is set through the parent, so it is cleared even though this footer is gone by the
  // time the move ends.
  function move(): void {
    onClose()
    props.setMoving(true)
    void moveBranchToWorktree(props.projectId, props.currentBranch).finally(() => props.setMoving(false))
  }

  return (
    <div className="shrink-0 border-t border-separator p-1">
      {newName === undefined ? (
        <button type="button" className={FOOTER_ROW} onClick={() => setNewName(props.missingBranch)}>
          <Plus aria-hidden className="size-4 text-muted" />
          {t('Create branch')}
        </button>
      ) : (
        <input
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- replaces the button that was pressed
          autoFocus
          aria-label={t('Name of the new branch')}
          placeholder={t('Name of the new branch')}
          autoCapitalize="off"
          spellCheck={false}
          className="h-row w-full rounded-md bg-field px-2 ring-1 ring-focus outline-none placeholder:text-muted"
          value={newName}
          readOnly={isCreating}
          aria-busy={isCreating}
          onChange={(event) => setNewName(event.target.value)}
          // Keep a typed name when the field loses the focus: the user may only be looking something up.
          onBlur={() => newName.trim() || setNewName(undefined)}
          onKeyDown={handleNameKey}
        />
      )}
      {!props.hideWorktreeToggle && (
        <OptionToggleRow
          label={t('New worktree')}
          value={props.worktreeMode === true}
          onChange={switchWorktreeMode}
        />
      )}
      {props.showMoveBranchAction && !mobile && (
        <button type="button" className={FOOTER_ROW} disabled={props.isMoving} onClick={move}>
          <FolderGit2 aria-hidden className="size-4 text-muted" />
          {t(props.isMoving ? 'Moving the changes…' : 'Move changes to a new worktree')}
        </button>
      )}
    </div>
  )
}

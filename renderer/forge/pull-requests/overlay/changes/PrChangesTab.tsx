/*
 * Shows the changes of a pull request, or of one of its commits, as a file tree next to a list of
 * diffs. The files and the raw diff come from the store, or from the commit's diff alone if a
 * commit is selected, and are joined into entries that both the tree and the list use.
 * `useChangesNavigation` connects the two, so that selecting a file in the tree leads to its diff.
 * Viewed marks and comments belong to the whole pull request and are left out while a commit is
 * shown. The layout follows the measured width until the user chooses otherwise.
 */
import { ChevronRight } from 'lucide-react'
import { useCallback, useMemo, useState } from 'react'
import { groupBy } from '../../../../contracts/helpers/groupBy.ts'
import type { PrFile } from '../../../../contracts/records/git/pullRequest.ts'
import { CenteredLoader } from '../../../../frame/controls/CenteredLoader.tsx'
import { t } from '../../../../frame/text/t.ts'
import type { DiffLayout } from '../../../../git/diff/DiffLinesView.tsx'
import { pullRequestIsActive } from '../../../../state/git/pullRequests/badgeState.ts'
import { prSourceKey } from '../../../../state/git/pullRequests/pullRequestApi.ts'
import { useGitStatusStore } from '../../../../state/git/useGitStatusStore.ts'
import { useStableCallback } from '../../../../timeline/list/useStableCallback.ts'
import { PrErrorCard } from '../../parts/PrErrorCard.tsx'
import { usePrScope } from '../../scope/usePrOverlayScope.ts'
import { useIsOwnPr, usePrSummary } from '../../scope/usePrSummary.ts'
import { usePrFlowRoot } from '../prFlowRoot.ts'
import { usePrOverlayNavigation } from '../PrOverlayNavigation.tsx'
import { PrReviewSubmitControl } from '../review/PrReviewSubmitControl.tsx'
import { usePrDraftComments } from '../review/usePrDraftCommentStore.ts'
import { ChangedFilesTree } from './ChangedFilesTree.tsx'
import { buildChangedFileEntries } from './changedFiles.ts'
import { PrChangedFileList } from './PrChangedFileList.tsx'
import type { DiffViewOptions } from './PrFileDiffSection.tsx'
import { commitDiffFiles, splitRawDiffByFile } from './rawDiff.ts'
import { PrChangesPhoneToolbar, PrChangesToolbar } from './toolbars.tsx'
import { useChangesNavigation } from './useChangesNavigation.ts'
import { usePrCommitDiff } from './usePrCommitDiff.ts'

/**
 * The window widths are those of this tab, not of the screen. At 900px the tree opens with its
 * minimum of 280px, because 28% would be 252px; at 1200px it gets 336px, and from about 1570px it
 * stays at 440px.
 */
const TREE_FROM_PX = 900
const SPLIT_FROM_PX = 840
/** The tree is wider in wide windows, because file names are long and deeply indented. */
const treeWidthIn = (width: number) => Math.min(440, Math.max(280, Math.round(width * 0.28)))

const NO_FILES: PrFile[] = []

/** All changed files of the pull request, with comments. */
export function PrChangesTab() {
  const scope = usePrScope()
  const { cacheKey, prKey, draftKey, headSha, scoped, readOnly, contentReady, loadError, viewed } = scope
  const place = usePrOverlayNavigation()
  const isFlow = usePrFlowRoot() !== undefined
  const details = useGitStatusStore((state) => state.prDetails[cacheKey])
  const storedFiles = useGitStatusStore((state) => state.prFiles[cacheKey])
  const storedDiff = useGitStatusStore((state) => state.prDiffs[cacheKey])
  const isOwnPr = useIsOwnPr(prKey)
  const state = usePrSummary(prKey)?.state
  // Comments can only be sent while the pull request is open.
  const isReviewable = state === undefined || pullRequestIsActive(state)
  const allDrafts = usePrDraftComments(draftKey)

  // Undefined if the source can't deliver the diffs of single commits, and then no commit can be
  // selected either.
  const commits = scoped?.capabilities.commitDiffs ? details?.commits : undefined
  // The selected commit is looked up in the current list instead of being used directly. If it is
  // no longer part of the pull request, for example after a force push, the tab shows all changes
  // again.
  const commit = commits?.find(({ oid }) => oid === place.commitScope)?.oid
  const commitDiff = usePrCommitDiff(commit)
  const commitText = commitDiff.state.status === 'ready' ? commitDiff.state.diff : undefined

  // The store may still have the data of another repository's pull request with the same number.
  const isOwn = prSourceKey(scope.source) === prSourceKey(details?.source)
  // For a commit there is no separate list of files, so it is derived from the patches. In both
  // cases, data that isn't there yet counts as empty, and `isLoading` decides whether that means
  // "loading" or "no files".
  const entries = useMemo(() => {
    const patches = splitRawDiffByFile(commit ? (commitText ?? '') : isOwn ? (storedDiff ?? '') : '')
    const files = commit ? commitDiffFiles(patches) : isOwn ? (storedFiles ?? NO_FILES) : NO_FILES
    return buildChangedFileEntries(files, patches)
  }, [commit, commitText, isOwn, storedDiff, storedFiles])
  const isLoading = commit ? commitDiff.state.status === 'loading' : entries.length === 0 && !contentReady

  // The states joined to one text, such as "viewed,unread,changed". It serves as a dependency that
  // differs only if a state does, so the map below keeps its identity through other renders.
  const states = entries.map((entry) => viewed.state(entry.file.path, entry)).join()
  // Undefined for a commit, which hides the checkboxes and the count in the tree: a mark is made
  // for a file's whole change, not for one commit's part of it.
  const viewStates = useMemo(
    () =>
      commit
        ? undefined
        : new Map(entries.map((entry) => [entry.file.path, viewed.state(entry.file.path, entry)])),
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- `states` changes with any of the states
    [commit, entries, states],
  )
  // The reset key names the pull request and the commit, so it changes whenever a different set of
  // files is shown.
  const navigation = useChangesNavigation({
    resetKey: `${cacheKey}:${commit ?? ''}`,
    entries,
    viewStates,
    focusedFile: place.focusedFile,
  })
  const viewedDisabled = readOnly || viewed.loading
  // Removes the mark from a viewed file and sets it for any other, also for one that has changed
  // since it was viewed. The mark is stored with the fingerprint of the entry as shown now.
  // Nothing happens if the files don't belong to this pull request or the path isn't among them.
  const toggleViewed = useStableCallback((path: string) => {
    const entry = entries.find(({ file }) => file.path === path)
    if (readOnly || !isOwn || !entry) return
    if (viewStates?.get(path) === 'viewed') viewed.clear(path)
    else viewed.mark(path, entry.fingerprint)
    navigation.followDefault(path)
  })

  const hasDrafts = scoped?.capabilities.reviewDrafts === true
  // Empty while a commit is shown, because the threads refer to lines of the whole diff, which
  // needn't be the same lines in the commit's diff.
  const threadsByPath = useMemo(
    () => groupBy(commit ? [] : (details?.reviewThreads ?? []), ({ path }) => path),
    [commit, details?.reviewThreads],
  )
  const draftsByPath = useMemo(
    () => groupBy(commit || !hasDrafts ? [] : allDrafts, ({ path }) => path),
    [commit, hasDrafts, allDrafts],
  )

  const { root, options, setOptions, isTreeOpen, setTreeOpen, treeWidth } = useLayoutChoices(isFlow)
  const toolbar = {
    options,
    onOptions: setOptions,
    allCollapsed: navigation.allCollapsed,
    onCollapseAll: navigation.collapseAll,
    onExpandAll: navigation.expandAll,
    commits,
    commitScope: commit,
    // The toolbar uses undefined for "all changes", the navigation uses null.
    onCommitScope: (oid: string | undefined) => place.setCommitScope(oid ?? null),
    commentsOffReason:
      hasDrafts && commit ? t('You can comment on lines only while all changes are shown.') : undefined,
  }
  const tree = (
    <ChangedFilesTree
      entries={entries}
      viewStates={viewStates}
      activePath={navigation.activePath}
      viewedDisabled={viewedDisabled}
      viewedLabel={scope.viewedLabel}
      isLoading={isLoading}
      onToggleViewed={toggleViewed}
      onSelect={(path) => {
        // In the wide layout the tree stays open beside the diffs, so nothing moves and the file
        // can be selected at once.
        if (!isFlow) return navigation.select(path)
        setTreeOpen(false)
        // On a phone, the file tree is above the files, and closing it moves them. So scroll to the selected
        // file only after that.
        queueMicrotask(() => navigation.select(path))
      }}
    />
  )

  // The order of the cases matters. A load error comes before the loader, since content that
  // failed to load may never become ready and the loader would hide the retry button. It only
  // shows while there are no entries, so a failed reload doesn't replace files that are already
  // there.
  const content =
    !commit && entries.length === 0 && loadError ? (
      <PrErrorCard message={loadError} onRetry={scope.reload} />
    ) : isLoading ? (
      <div className="min-h-48">
        <CenteredLoader />
      </div>
    ) : commit && commitDiff.state.status === 'error' ? (
      <PrErrorCard message={commitDiff.state.message} onRetry={commitDiff.retry} />
    ) : entries.length === 0 ? (
      <p className="p-8 text-center text-sm text-muted">{t('No files changed.')}</p>
    ) : (
      <PrChangedFileList
        entries={entries}
        options={options}
        navigation={navigation}
        viewStates={viewStates}
        onToggleViewed={commit ? undefined : toggleViewed}
        viewedDisabled={viewedDisabled}
        viewedLabel={scope.viewedLabel}
        threadsByPath={threadsByPath}
        draftsByPath={draftsByPath}
        draftKey={draftKey}
        headSha={headSha}
        commentsEnabled={hasDrafts && !commit && !readOnly && isReviewable}
      />
    )

  // In the flow layout, the tree is a foldable part above the files, and the control for
  // submitting a review isn't part of this toolbar.
  if (isFlow) {
    return (
      <div>
        <PrChangesPhoneToolbar {...toolbar} />
        <button
          type="button"
          aria-expanded={isTreeOpen}
          className="flex min-h-11 w-full items-center gap-2 border-b border-border px-3 text-sm"
          onClick={() => setTreeOpen(!isTreeOpen)}
        >
          <ChevronRight aria-hidden className={`size-4 text-muted ${isTreeOpen ? 'rotate-90' : ''}`} />
          {t('Files')} ({entries.length})
        </button>
        {isTreeOpen && tree}
        {content}
      </div>
    )
  }
  return (
    <div ref={root} className="flex h-full min-h-0 flex-col">
      <PrChangesToolbar
        {...toolbar}
        isTreeOpen={isTreeOpen}
        onToggleTree={() => setTreeOpen(!isTreeOpen)}
        review={
          <PrReviewSubmitControl
            projectLocation={scope.location}
            prNumber={scope.prNumber}
            prKey={prKey}
            cacheKey={cacheKey}
            isOwn={isOwnPr}
            disabled={readOnly}
            onSubmitted={scope.reload}
          />
        }
      />
      <div className="flex min-h-0 flex-1">
        {isTreeOpen && (
          <div className="shrink-0 border-e border-border" style={{ width: treeWidth }}>
            {tree}
          </div>
        )}
        <div className="min-w-0 flex-1">{content}</div>
      </div>
    </div>
  )
}

/**
 * Only what the user has chosen. A missing field means that the width still decides.
 */
type Choices = Partial<DiffViewOptions> & { isTreeOpen?: boolean }

/** Chooses a layout that fits the width, until the user selects one. */
function useLayoutChoices(isFlow: boolean) {
  // Zero means "not measured yet". The flow layout doesn't attach `root`, so the width stays 0
  // there.
  const [width, setWidth] = useState(0)
  // In the flow layout, mode and tree are set from the start, because the rules below would take
  // the width 0 for a wide window. `isFlow` is only read on the first render.
  const [chosen, setChosen] = useState<Choices>(isFlow ? { mode: 'unified', isTreeOpen: false } : {})
  const change = (more: Choices) => setChosen((before) => ({ ...before, ...more }))
  // An unmeasured width counts as wide, so the first render has the tree and the split view.
  const isTreeOpen = chosen.isTreeOpen ?? (width === 0 || width >= TREE_FROM_PX)
  const treeWidth = treeWidthIn(width)
  // The diff only gets what the tree leaves. At 1100px the open tree takes 308px, and the
  // remaining 792px are too narrow for the split view; closing the tree leaves 1100px and switches
  // to it, unless the user has chosen a mode.
  const diffWidth = width - (isTreeOpen ? treeWidth : 0)
  const mode: DiffLayout = chosen.mode ?? (width === 0 || diffWidth >= SPLIT_FROM_PX ? 'split' : 'unified')
  const { wrap = false, hideWhitespace = false } = chosen
  return {
    treeWidth,
    root: useCallback((element: HTMLElement | null) => {
      // React calls the returned function when the element goes away, so the observer is
      // disconnected then. The callback must keep its identity, or React would detach and attach
      // it on each render and create a new observer every time.
      if (!element) return undefined
      const observer = new ResizeObserver(() => setWidth(element.clientWidth))
      // Measured right away, so that the right layout doesn't have to wait for the observer's
      // first call.
      setWidth(element.clientWidth)
      observer.observe(element)
      return () => observer.disconnect()
    }, []),
    options: useMemo(() => ({ mode, wrap, hideWhitespace }), [mode, wrap, hideWhitespace]),
    setOptions: (more: Partial<DiffViewOptions>) => change(more),
    isTreeOpen,
    // From the first call on, the tree no longer opens or closes by itself when the width changes.
    setTreeOpen: (isOpen: boolean) => change({ isTreeOpen: isOpen }),
  }
}

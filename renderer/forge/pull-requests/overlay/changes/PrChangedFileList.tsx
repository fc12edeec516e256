/*
 * Renders the diffs of all changed files below each other, in its own scroll area or, in the flow
 * layout, in one that surrounds it. The sections need the scrolling element, so they are rendered
 * once it is known. Collapsing, loading and view states come from the parent and are handed to
 * each section by path.
 */
import { useDeferredValue, useState } from 'react'
import type { PrReviewThread } from '../../../../contracts/records/git/pullRequest.ts'
import { t } from '../../../../frame/text/t.ts'
import { usePrFlowRoot } from '../prFlowRoot.ts'
import type { PrDraftComment } from '../review/usePrDraftCommentStore.ts'
import type { ChangedFileEntry } from './changedFiles.ts'
import { type DiffViewOptions, PrFileDiffSection, type ReviewPlace } from './PrFileDiffSection.tsx'
import type { ChangesNavigation, ViewStates } from './useChangesNavigation.ts'

type Props = ReviewPlace & {
  entries: readonly ChangedFileEntry[]
  options: DiffViewOptions
  navigation: ChangesNavigation
  viewStates: ViewStates | undefined
  onToggleViewed: ((path: string) => void) | undefined
  viewedDisabled: boolean
  viewedLabel: string
  threadsByPath: ReadonlyMap<string, PrReviewThread[]>
  draftsByPath: ReadonlyMap<string, PrDraftComment[]>
}

/** How many files are rendered at once. The rest follows between frames. */
const FIRST_SECTIONS = 8

/**
 * Shared empty arrays, so that files without comments get the same props on each render instead of
 * a new array.
 */
const NO_THREADS: PrReviewThread[] = []
const NO_DRAFTS: PrDraftComment[] = []

export function PrChangedFileList({
  entries,
  navigation,
  viewStates,
  threadsByPath,
  draftsByPath,
  ...section
}: Props) {
  const flowRoot = usePrFlowRoot()
  const [ownRoot, setOwnRoot] = useState<HTMLElement | null>(null)
  // Undefined means that there is no surrounding scroll area. Null is passed on as it is, and then
  // no sections are rendered until the element exists.
  const scrollRoot = flowRoot === undefined ? ownRoot : flowRoot
  // With 30 files, the first render uses the initial value 0 and draws 8 sections, and the
  // deferred render after it draws all 30. With 3 files, `slice` simply ends at 3.
  const drawnCount = Math.max(FIRST_SECTIONS, useDeferredValue(entries.length, 0))
  const sections =
    scrollRoot &&
    entries.slice(0, drawnCount).map((entry) => {
      const { path } = entry.file
      return (
        <PrFileDiffSection
          key={path}
          {...section}
          entry={entry}
          isCollapsed={navigation.isCollapsed(entry)}
          onToggleCollapsed={navigation.toggleCollapsed}
          isLoaded={navigation.loaded.has(path)}
          onLoad={navigation.load}
          viewState={viewStates?.get(path) ?? 'unread'}
          threads={threadsByPath.get(path) ?? NO_THREADS}
          drafts={draftsByPath.get(path) ?? NO_DRAFTS}
          scrollRoot={scrollRoot}
          registerElement={navigation.registerElement}
          onBuilt={navigation.onBuilt}
        />
      )
    })
  // The surrounding element scrolls here, so a second scroll area would get in its way.
  if (flowRoot !== undefined) return <div>{sections}</div>
  return (
    <div
      ref={setOwnRoot}
      role="region"
      aria-label={t('Changes in all files')}
      tabIndex={0}
      className="h-full scroll-pb-[max(0.5rem,calc(5rem-var(--keyboard-height,0px)))] overflow-x-hidden overflow-y-auto pb-20 -outline-offset-2"
    >
      {sections}
    </div>
  )
}

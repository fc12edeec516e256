import { ChevronsDownUp } from 'lucide-react'
import {
  type CSSProperties,
  type FocusEvent,
  type KeyboardEvent,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { flushSync } from 'react-dom'
import { isComposing } from '../../frame/util/isComposing.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { ContextMenuTrigger } from '../../frame/controls/menu/ContextMenuTrigger.tsx'
import { SearchField } from '../../frame/controls/SearchField.tsx'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { stepThroughResults } from '../../frame/util/stepThroughResults.ts'
import { useReadOnlyReason } from '../../projects/machines/useHostRight.ts'
import { useCoarseInput } from '../../runtime/values/viewport.ts'
import { useScrollFade } from '../../shell/chrome/useScrollFade.ts'
import { useFindFocusStore } from '../../shell/find/useFindFocusStore.ts'
import type { FilesRootContext } from '../../state/files/filesRoot.ts'
import { useIsProjectTreeDropTarget, useProjectTreeStore } from '../../state/files/useProjectTreeStore.ts'
import { isOnThisHost } from '../../threads/actions/worktrees/isOnThisHost.ts'
import type { TreeDraft } from './flattenProjectTree.ts'
import { projectTreeActions } from './projectTreeActions.ts'
import { ProjectTreeList } from './ProjectTreeList.tsx'
import { ProjectTreePhoneActions } from './ProjectTreePhoneActions.tsx'
import { ProjectTreeSearchResults } from './ProjectTreeSearchResults.tsx'
import { dropTargetProps } from './treeDrag.ts'
import { rootMenu } from './treeMenu.tsx'
import { rootKeyOf, useProjectTreeLoader } from './useProjectTreeLoader.ts'

export type ProjectTreeViewProps = {
  rootContext: FilesRootContext
  visible?: boolean | undefined
  compact?: boolean | undefined
  /** Whether the tree renders its actions into the bottom bar of a phone's page. */
  compactActionsVisible?: boolean | undefined
  onSelectFile: (path: string) => void
  onPinFile?: (path: string) => void
}

export function ProjectTreeView(props: ProjectTreeViewProps) {
  // The key resets the search when the tree shows another root folder.
  return <RootTree key={rootKeyOf(props.rootContext)} {...props} />
}

function RootTree({
  rootContext: root,
  visible = true,
  compact,
  compactActionsVisible,
  onSelectFile,
  onPinFile,
}: ProjectTreeViewProps) {
  useProjectTreeLoader(root, visible)
  const isInStore = useProjectTreeStore(({ rootKey }) => rootKey === rootKeyOf(root))
  const isDropTarget = useIsProjectTreeDropTarget('')
  const [draft, setDraft] = useState<TreeDraft>()
  const isReadOnly = useReadOnlyReason(root.remoteServerId) !== undefined
  const actions = useMemo(
    () => projectTreeActions({ root, isReadOnly, onSelectFile, onPinFile, setDraft }),
    [root, isReadOnly, onSelectFile, onPinFile],
  )
  const search = useTreeSearch(visible)
  const { field, query, isSearchOpen, openSearch, closeSearch } = search
  const { setScrollContainer, scrollEl, scrollFadeStyle } = useScrollFade({ maxFadePx: 10 })
  const runOnRoot = (id: string) => void actions.run(id).catch(showFailure)
  const isTouch = useCoarseInput()
  const rowHeight = compact ? 48 : isTouch ? 36 : 24
  const canReveal = isOnThisHost(root)

  /**
   * Closes the search when the focus leaves the tree. A click on a search result must not close it, because
   * the result would disappear before the click is complete.
   */
  function handleBlur({ currentTarget, relatedTarget }: FocusEvent) {
    if (!compact && document.hasFocus() && !currentTarget.contains(relatedTarget)) closeSearch()
  }

  return (
    <div
      role="presentation"
      data-quorvane-find-scope="tree"
      className="flex size-full min-h-0 flex-col"
      style={{ '--tree-row': `${rowHeight}px` } as CSSProperties}
      onBlur={handleBlur}
      onKeyDown={stepThroughResults}
    >
      {(!compact || isSearchOpen) && (
        <div className="flex shrink-0 items-center gap-1 p-2 pb-1">
          <SearchField
            ref={field}
            label={t('Search files')}
            className="flex-1"
            value={query}
            onChange={search.setQuery}
            onKeyDown={search.handleKey}
          />
          {!compact && (
            <IconButton
              label={t('Collapse all')}
              tooltipDelay={200}
              onPress={() => runOnRoot('collapse-all')}
            >
              <ChevronsDownUp />
            </IconButton>
          )}
        </div>
      )}
      <ContextMenuTrigger items={rootMenu({ canReveal, isReadOnly })} onAction={runOnRoot}>
        <div
          ref={setScrollContainer}
          tabIndex={-1}
          data-results={query.trim() ? '' : undefined}
          className={`min-h-0 flex-1 overflow-y-auto rounded-md px-2 py-1 ring-focus outline-none ring-inset ${isDropTarget ? 'ring-1' : ''}`}
          style={scrollFadeStyle}
          {...dropTargetProps('', actions.moveEntry)}
        >
          {query.trim() ? (
            <ProjectTreeSearchResults
              root={root}
              query={query}
              opensFirst={search.opensFirst}
              onOpen={(entry) => {
                closeSearch()
                actions.openSearchResult(entry).catch(showFailure)
              }}
            />
          ) : (
            isInStore && (
              <ProjectTreeList
                key={rowHeight}
                scroller={scrollEl}
                rowHeight={rowHeight}
                draft={draft}
                canReveal={canReveal}
                actions={actions}
              />
            )
          )}
        </div>
      </ContextMenuTrigger>
      {compact && compactActionsVisible && (
        <ProjectTreePhoneActions
          isSearching={isSearchOpen}
          onOpenSearch={openSearch}
          onCloseSearch={closeSearch}
          onAction={isReadOnly ? undefined : runOnRoot}
        />
      )}
    </div>
  )
}

let answeredFocusToken = 0

function useTreeSearch(isVisible: boolean) {
  const field = useRef<HTMLInputElement>(null)
  const [query, setQuery] = useState('')
  /** Whether to open the first result. Set when the user presses Enter, even before the host has answered. */
  const [opensFirst, setOpensFirst] = useState(false)
  const [isSearchOpen, setSearchOpen] = useState(false)
  const [controls] = useState(() => ({
    setQuery(typed: string) {
      setOpensFirst(false)
      setQuery(typed)
    },
    handleKey(event: KeyboardEvent) {
      if (event.key !== 'Enter' || isComposing(event)) return
      // Enter opens the file. The editor may get the focus before the key press has ended, and would insert a
      // line break into the file.
      event.preventDefault()
      setOpensFirst(true)
    },
    openSearch() {
      // A phone opens its keyboard only if the focus is set during the tap, so render immediately.
      flushSync(() => setSearchOpen(true))
      field.current?.focus()
      field.current?.select()
    },
    closeSearch() {
      setSearchOpen(false)
      setOpensFirst(false)
      setQuery('')
    },
  }))
  const focusToken = useFindFocusStore((state) => state.treeFocusToken)
  useEffect(() => {
    // The user may have requested the search before the tree was rendered, so check for a request now. Each
    // one has its own token, so that it is handled only once.
    if (!isVisible || focusToken === answeredFocusToken) return
    answeredFocusToken = focusToken
    controls.openSearch()
  }, [isVisible, focusToken, controls])
  return { field, query, opensFirst, isSearchOpen, ...controls }
}

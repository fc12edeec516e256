/*
 * Draws the project's file tree as a flat, virtualized list. The store's listings and the current
 * draft are flattened into rows, and only the rows near the visible part of the scroller are
 * mounted. One effect scrolls to the draft and another to the store's wanted path, while the arrow
 * keys move the focus between mounted rows.
 */
import { useVirtualizer } from '@tanstack/react-virtual'
import { type KeyboardEvent, useEffect, useMemo, useRef } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { t } from '../../frame/text/t.ts'
import { useProjectTreeStore } from '../../state/files/useProjectTreeStore.ts'
import { flattenProjectTree, listingOf, type TreeDraft } from './flattenProjectTree.ts'
import type { ProjectTreeActions } from './projectTreeActions.ts'
import { ProjectTreeEntryRow, TreeDraftRow, TreeLoadingRow } from './ProjectTreeRows.tsx'

const ROWS_BEYOND_SIGHT = 16

type Props = {
  scroller: HTMLElement | null
  rowHeight: number
  draft: TreeDraft | undefined
  canReveal: boolean
  actions: ProjectTreeActions
}

export function ProjectTreeList({ scroller, rowHeight, draft, canReveal, actions }: Props) {
  // The selector builds a new object on each call. The shallow comparison keeps the previous one
  // while its three fields are unchanged, so that the rows aren't flattened again after unrelated
  // store changes.
  const tree = useProjectTreeStore(
    useShallow(({ expandedPaths, loadingPaths, directoryEntries }) => ({
      expandedPaths,
      loadingPaths,
      directoryEntries,
    })),
  )
  const rows = useMemo(() => flattenProjectTree(tree, draft), [tree, draft])
  const list = useRef<HTMLDivElement>(null)
  const virtual = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller,
    // ProjectTreeView uses the row height as this component's key, so it stays constant for as
    // long as one list is mounted.
    estimateSize: () => rowHeight,
    overscan: ROWS_BEYOND_SIGHT,
  })
  // Scroll to the field for a new entry, which may be far from the place where the user started.
  const draftIndex = rows.findIndex(({ kind }) => kind === 'draft')
  useEffect(() => {
    if (draftIndex >= 0) virtual.scrollToIndex(draftIndex)
  }, [draftIndex, virtual])
  const wantedPath = useProjectTreeStore((state) => state.wantedPath)
  const wantedIndex = wantedPath === null ? -1 : rows.findIndex(({ key }) => key === wantedPath)
  useEffect(() => {
    // The wanted path stays in the store until its row exists and there is an element to scroll.
    // Opening its parent folders may take several loads.
    if (wantedIndex < 0 || !scroller) return
    const { startIndex = 0, endIndex = 0 } = virtual.range ?? {}
    // The rows at both ends of the range may be partly cut off, so they don't count. With a range
    // of 10 to 40, rows 11 to 39 stay where they are, and row 10 or 40 is centered.
    const isInSight = wantedIndex > startIndex && wantedIndex < endIndex
    if (!isInSight) virtual.scrollToIndex(wantedIndex, { align: 'center' })
    useProjectTreeStore.getState().setWantedPath(null)
  }, [wantedIndex, scroller, virtual])

  function moveFocus(event: KeyboardEvent) {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (!step) return
    event.preventDefault()
    // The row of a new entry has no tabindex and is skipped. Only mounted rows are found, so the
    // overscan also provides the next row beyond the visible edge. Past either end the lookup
    // gives undefined and the focus stays.
    const items = [...(list.current?.querySelectorAll<HTMLElement>('[role="treeitem"][tabindex]') ?? [])]
    items[items.indexOf(event.target as HTMLElement) + step]?.focus()
  }

  if (rows.length === 0 && listingOf(tree, ''))
    return <p className="p-2 text-sm text-muted">{t('This folder is empty.')}</p>
  return (
    <div
      ref={list}
      role="tree"
      aria-label={t('Files')}
      className="relative"
      style={{ height: virtual.getTotalSize() }}
      onKeyDown={moveFocus}
    >
      {virtual.getVirtualItems().map(({ index, start }) => {
        const row = rows[index]!
        return (
          <div key={row.key} role="none" className="absolute inset-x-0" style={{ top: start }}>
            {row.kind === 'loading' && <TreeLoadingRow depth={row.depth} />}
            {row.kind === 'draft' && (
              <TreeDraftRow parentPath={row.parentPath} type={row.type} depth={row.depth} actions={actions} />
            )}
            {row.kind === 'entry' && (
              <ProjectTreeEntryRow
                entry={row.entry}
                depth={row.depth}
                isRenaming={draft?.mode === 'rename' && draft.path === row.entry.path}
                isTabStop={index === virtual.range?.startIndex}
                canReveal={canReveal}
                actions={actions}
              />
            )}
          </div>
        )
      })}
    </div>
  )
}

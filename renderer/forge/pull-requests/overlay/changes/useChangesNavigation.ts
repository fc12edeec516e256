import { useCallback, useEffect, useRef, useState } from 'react'
import { findDiffLineRow } from '../../../../git/find/diffSearchLines.ts'
import type { PrViewedState } from '../../scope/viewedState.ts'
import type { PrOverlayNavigation } from '../PrOverlayNavigation.tsx'
import type { ChangedFileEntry } from './changedFiles.ts'
import { holdInView } from './holdInView.ts'

type FocusedFile = NonNullable<PrOverlayNavigation['focusedFile']>
export type ViewStates = ReadonlyMap<string, PrViewedState>

type Options = {
  /** A new key resets the state. */
  resetKey: string
  entries: readonly ChangedFileEntry[]
  /** Which files the user has marked as viewed. Undefined if only a part of the changes is shown. */
  viewStates: ViewStates | undefined
  focusedFile: FocusedFile | null
}

type State = {
  resetKey: string
  /** The files that the user has collapsed or expanded manually. */
  overrides: ReadonlyMap<string, boolean>
  /** The large diffs that the user has asked to load. */
  loaded: ReadonlySet<string>
  activePath: string | undefined
  focus: FocusedFile | null
}

/**
 * How long to try to scroll to a line that isn't rendered yet. After that, the user has probably scrolled
 * elsewhere.
 */
const LINE_PATIENCE_MS = 5000

export type ChangesNavigation = ReturnType<typeof useChangesNavigation>

/** Which files are expanded, which one is active, and the function that scrolls to a file. */
export function useChangesNavigation({ resetKey, entries, viewStates, focusedFile }: Options) {
  const [held, setHeld] = useState(() => freshState(resetKey))
  let state = held.resetKey === resetKey ? held : freshState(resetKey)
  if (
    focusedFile &&
    focusedFile !== state.focus &&
    entries.some(({ file }) => file.path === focusedFile.path)
  )
    state = { ...openFile(state, focusedFile.path, true), focus: focusedFile }
  if (state !== held) setHeld(state)

  const sections = useRef(new Map<string, HTMLElement>())
  const wanted = useRef<FocusedFile & { since: number }>(undefined)
  const stopHolding = useRef<() => void>(undefined)
  useEffect(() => () => stopHolding.current?.(), [])
  const show = useCallback((element: Element, block: 'start' | 'center') => {
    stopHolding.current?.()
    stopHolding.current = holdInView(element, block, () => (wanted.current = undefined))
  }, [])

  /**
   * Scrolls to the requested line if it is rendered. If it isn't, although the diff is complete (`isBuilt`),
   * scrolls to the start of the file.
   */
  const reach = useCallback(
    (path: string, isBuilt: boolean): void => {
      const target = wanted.current
      const section = sections.current.get(path)
      if (target?.path !== path || !section) return
      const row =
        target.line === undefined
          ? null
          : findDiffLineRow(section, target.side === 'LEFT' ? 'old' : 'new', target.line)
      if (!row && !isBuilt) return
      wanted.current = undefined
      if (Date.now() - target.since > LINE_PATIENCE_MS) return
      if (row) show(row, 'center')
      else show(section, 'start')
    },
    [show],
  )

  /**
   * Scrolls to a file. In a long list, its section may not be rendered yet. Then `registerElement` calls this
   * again.
   */
  const seek = useCallback(
    (target: FocusedFile) => {
      wanted.current = { ...target, since: Date.now() }
      const section = sections.current.get(target.path)
      if (!section) return
      show(section, 'start')
      reach(target.path, false)
    },
    [reach, show],
  )

  const { focus } = state
  useEffect(() => {
    if (focus) seek(focus)
  }, [focus, seek])

  const change = useCallback(
    (next: (state: State) => State) =>
      setHeld((last) => next(last.resetKey === resetKey ? last : freshState(resetKey))),
    [resetKey],
  )

  const isCollapsed = ({ file: { path } }: ChangedFileEntry) =>
    state.overrides.get(path) ?? viewStates?.get(path) === 'viewed'
  const setAll = (isFolded: boolean) =>
    change((last) => ({ ...last, overrides: new Map(entries.map(({ file }) => [file.path, isFolded])) }))

  return {
    activePath: state.activePath,
    loaded: state.loaded,
    isCollapsed,
    allCollapsed: entries.length > 0 && entries.every(isCollapsed),
    registerElement: useCallback(
      (path: string, element: HTMLElement | null) => {
        if (element) sections.current.set(path, element)
        else sections.current.delete(path)
        if (element && wanted.current?.path === path) seek(wanted.current)
      },
      [seek],
    ),
    onBuilt: useCallback((path: string) => reach(path, true), [reach]),
    select(path: string): void {
      change((last) => openFile(last, path))
      seek({ path })
    },
    toggleCollapsed: useCallback(
      (path: string, isCollapsedNow: boolean) => change((last) => withOverride(last, path, !isCollapsedNow)),
      [change],
    ),
    /**
     * Forgets that the user has collapsed or expanded the file. It is then collapsed if it was viewed, and
     * otherwise expanded.
     */
    followDefault: useCallback(
      (path: string) =>
        change((last) => {
          const overrides = new Map(last.overrides)
          overrides.delete(path)
          return { ...last, overrides }
        }),
      [change],
    ),
    load: useCallback(
      (path: string) => change((last) => ({ ...last, loaded: new Set([...last.loaded, path]) })),
      [change],
    ),
    collapseAll: () => setAll(true),
    expandAll: () => setAll(false),
  }
}

const freshState = (resetKey: string): State => ({
  resetKey,
  overrides: new Map(),
  loaded: new Set(),
  activePath: undefined,
  focus: null,
})

const withOverride = (state: State, path: string, isFolded: boolean): State => ({
  ...state,
  overrides: new Map([...state.overrides, [path, isFolded]]),
})

function openFile(state: State, path: string, showsAnySize = false): State {
  return {
    ...withOverride(state, path, false),
    activePath: path,
    ...(showsAnySize && { loaded: new Set([...state.loaded, path]) }),
  }
}

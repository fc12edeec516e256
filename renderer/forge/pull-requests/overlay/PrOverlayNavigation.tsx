import { createContext, type ReactNode, use, useMemo, useState } from 'react'
import type { DiffSide } from '../../../contracts/records/git/pullRequest.ts'

export type PrTab = 'summary' | 'timeline' | 'changes' | 'guide'

type NavigationState = {
  tab: PrTab
  /** The file to which the changes tab scrolls. */
  focusedFile: { path: string; line?: number; side?: DiffSide } | null
  /** The commit whose changes are shown. Null for all commits. */
  commitScope: string | null
  titleEditing: boolean
}

export type PrOverlayNavigation = NavigationState & {
  setTab: (tab: PrTab) => void
  /** Opens the file in the changes of the whole pull request. */
  openFile: (path: string, line?: number, side?: DiffSide) => void
  setCommitScope: (commit: string | null) => void
  setTitleEditing: (isEditing: boolean) => void
}

const FRESH: NavigationState = { tab: 'summary', focusedFile: null, commitScope: null, titleEditing: false }

const NavigationContext = createContext<PrOverlayNavigation | null>(null)

/**
 * Provides which tab, file and commit of a pull request the user is looking at. Resets this when `resetKey`
 * changes.
 */
export function PrOverlayNavigationProvider({
  resetKey,
  children,
}: {
  resetKey: string
  children: ReactNode
}) {
  const [held, setHeld] = useState({ resetKey, state: FRESH })
  if (held.resetKey !== resetKey) setHeld({ resetKey, state: FRESH })
  const actions = useMemo(() => {
    const change = (patch: Partial<NavigationState>) =>
      setHeld((last) => ({ ...last, state: { ...last.state, ...patch } }))
    return {
      setTab: (tab: PrTab) => change({ tab, focusedFile: null }),
      openFile: (path: string, line?: number, side?: DiffSide) =>
        change({
          tab: 'changes',
          commitScope: null,
          focusedFile: { path, ...(line !== undefined && { line }), ...(side && { side }) },
        }),
      setCommitScope: (commitScope: string | null) => change({ commitScope }),
      setTitleEditing: (titleEditing: boolean) => change({ titleEditing }),
    }
  }, [])
  const state = held.resetKey === resetKey ? held.state : FRESH
  const navigation = useMemo(() => ({ ...state, ...actions }), [state, actions])
  return <NavigationContext value={navigation}>{children}</NavigationContext>
}

export function usePrOverlayNavigation(): PrOverlayNavigation {
  const navigation = use(NavigationContext)
  if (!navigation) throw new Error('No pull request overlay around this component.')
  return navigation
}

import { useEffect } from 'react'
import { flushSync } from 'react-dom'
import { openDialogs } from '../../frame/controls/closedByBack.ts'
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { useAppStore } from '../../state/app/store.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { useInnerPageStore } from './innerPages.ts'
import { followTrail, leaveScreen, parseMobilePageState, routeKey, type Trail } from './pageState.ts'
import { applyMobilePageState, buildMobilePageState } from './phoneScreen.ts'

/*
 * Makes the back gesture work over a phone's screens. The truth is the trail, which changes at once with the stores. The
 * browser's history follows it as fast as it can: each entry holds its screen and all those below, so that a reload
 * knows the whole way back. Only a step that the user took there moves the stores.
 */

const ENTRY_KEY = '__quorvaneMobilePage'
/** A step to an entry that the browser has dropped never arrives. */
const STEP_LIMIT_MS = 1000

let trail: Trail = []
let isFollowing = false
let ownStep: ReturnType<typeof setTimeout> | undefined
/** Only the screen that a page was loaded on is restored: a window that becomes narrow keeps what it shows. */
let isFreshPage = true

export function useMobilePageHistory(isEnabled: boolean): void {
  useEffect(() => {
    const restores = isFreshPage
    isFreshPage = false
    if (isEnabled) return followScreens(restores)
    usePanelStore.getState().closeMobileUtilityPage()
    return undefined
  }, [isEnabled])
}

/** Leaves the shown screen; from the first one, for home. A dialog that has led here may still be open. */
export function navigateMobileBack(): void {
  trail = leaveScreen(followTrail(trail, { ...buildMobilePageState(), covers: undefined }))
  applyMobilePageState(trail.at(-1) ?? {})
  noteScreen()
}

function followScreens(restores: boolean): () => void {
  const entry = readEntry()
  trail = entry ?? []
  isFollowing = true
  if (!entry) writeEntry('replaceState', [])
  else if (restores) applyMobilePageState(trail.at(-1) ?? {})
  noteScreen()

  // One action often writes both stores: only where it ends is a screen.
  let isScheduled = false
  const schedule = () => {
    if (isScheduled) return
    isScheduled = true
    queueMicrotask(() => {
      isScheduled = false
      noteScreen()
    })
  }
  const stops = [
    usePanelStore.subscribe(schedule),
    openDialogs.subscribe(schedule),
    useInnerPageStore.subscribe(schedule),
  ]
  const stopViews = useAppStore.subscribe((state, before) => {
    if (state.view !== before.view || state.focusedPaneId !== before.focusedPaneId) schedule()
  })
  window.addEventListener('popstate', handleStep)
  return () => {
    isFollowing = false
    for (const stop of stops) stop()
    stopViews()
    endOwnStep()
    window.removeEventListener('popstate', handleStep)
  }
}

function handleStep(): void {
  if (ownStep === undefined) {
    const { length } = trail
    trail = readEntry() ?? []
    const { inner } = useInnerPageStore.getState()
    // Drawn at once: a dialog that is still there then, because it is busy or asks first, keeps its entry.
    if (openDialogs.count() > 0) flushSync(openDialogs.closeTop)
    else if (inner && buildMobilePageState().level && trail.length < length) flushSync(inner.goUp)
    else applyMobilePageState(trail.at(-1) ?? {})
  }
  endOwnStep()
  noteScreen()
}

function noteScreen(): void {
  if (!isFollowing) return
  trail = followTrail(trail, buildMobilePageState())
  if (ownStep === undefined) catchUp()
}

function catchUp(): void {
  const held = readEntry() ?? []
  const differing = held.findIndex(
    (screen, index) => !trail[index] || routeKey(screen) !== routeKey(trail[index]),
  )
  // The entry at which the two part can be written over, if the trail goes on there.
  const depth = differing < 0 ? held.length : Math.min(differing + 1, trail.length)
  if (depth < held.length) return stepBack(held.length - depth)
  const kept = trail.slice(0, depth)
  if (JSON.stringify(kept.map(parseMobilePageState)) !== JSON.stringify(held))
    writeEntry('replaceState', kept)
  for (let length = depth + 1; length <= trail.length; length += 1)
    writeEntry('pushState', trail.slice(0, length))
}

function stepBack(count: number): void {
  ownStep = setTimeout(() => {
    endOwnStep()
    writeEntry('replaceState', [])
    noteScreen()
  }, STEP_LIMIT_MS)
  history.go(-count)
}

function endOwnStep(): void {
  clearTimeout(ownStep)
  ownStep = undefined
}

/** None for an entry that we have never written. */
function readEntry(): Trail | undefined {
  const entry: unknown = isRecord(history.state) ? history.state[ENTRY_KEY] : undefined
  if (!isRecord(entry)) return undefined
  const below: unknown[] = Array.isArray(entry.below) ? entry.below : []
  return [...below, entry].map(parseMobilePageState).filter((screen) => routeKey(screen) !== 'home')
}

function writeEntry(how: 'pushState' | 'replaceState', screens: Trail): void {
  const others = isRecord(history.state) ? history.state : {}
  history[how]({ ...others, [ENTRY_KEY]: { ...screens.at(-1), below: screens.slice(0, -1) } }, '')
}

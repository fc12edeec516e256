import { useEffect } from 'react'
import { flushSync } from 'react-dom'
import { openDialogs } from '../../frame/controls/closedByBack.ts'
import { leavePage } from '../../frame/controls/leavePage.ts'
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { useAppStore } from '../../state/app/store.ts'
import { usePanelStore } from '../../state/panels/usePanelStore.ts'
import { useInnerPageStore } from './innerPages.ts'
import { followTrail, leaveScreen, parseMobilePageState, routeKey, type Trail } from './pageState.ts'
import { applyMobilePageState, buildMobilePageState } from './phoneScreen.ts'
import { narrowPage, widenPage } from './turnedPage.ts'

/*
 * Makes the back gesture work over a phone's screens. The truth is the trail, which changes at once with the stores. The
 * browser's history follows it as fast as it can: each entry holds its screen and all those below, so that a reload
 * knows the whole way back. Only a step that the user took there moves the stores.
 *
 * After such a step, browsers skip whatever a page adds before the user acts on it, and the next one would leave the
 * product. So a dialog that stays takes up the entry again that the step has left, and new ones wait.
 */

const ENTRY_KEY = '__quorvaneMobilePage'
/** A step to an entry that the browser has dropped never arrives. */
const STEP_LIMIT_MS = 1000

/** What the user acts on a page with, as browsers see it. */
const ACTIONS = ['pointerup', 'keydown'] as const

let trail: Trail = []
/** The way to the last entry that the browser still has. */
let furthest: Trail = []
let mayAdd = true
let hasScreens = true
let isFollowing = false
let ownStep: ReturnType<typeof setTimeout> | undefined
/** Only the screen that a page was loaded on is restored: a window that becomes narrow keeps what it shows. */
let isFreshPage = true

/** Where there is no phone's one screen at a time, a tablet's way back still closes what covers the window. */
export function useMobilePageHistory(isPhone: boolean, isTablet = false): void {
  useEffect(() => {
    const restores = isPhone && isFreshPage
    isFreshPage = false
    hasScreens = isPhone
    if (isPhone) narrowPage()
    else widenPage()
    return isPhone || isTablet ? followScreens(restores) : undefined
  }, [isPhone, isTablet])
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
  furthest = trail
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
  const listening = new AbortController()
  const { signal } = listening
  window.addEventListener('popstate', handleStep, { signal })
  for (const type of ACTIONS) window.addEventListener(type, handleAction, { signal, capture: true })
  return () => {
    isFollowing = false
    for (const stop of stops) stop()
    stopViews()
    endOwnStep()
    listening.abort()
  }
}

function handleAction(): void {
  if (mayAdd) return
  mayAdd = true
  setTimeout(noteScreen)
}

function handleStep(): void {
  if (ownStep === undefined) {
    mayAdd = false
    const entry = readEntry() ?? []
    const { inner } = useInnerPageStore.getState()
    const goesUp = hasScreens && buildMobilePageState().level && entry.length < trail.length
    // Drawn at once: a dialog that is still there then, because it is busy or asks first, keeps its place in the trail.
    if (openDialogs.count() > 0) flushSync(openDialogs.closeTop)
    else
      leavePage(() => {
        if (inner && goesUp) return flushSync(inner.goUp)
        trail = entry
        if (hasScreens) applyMobilePageState(trail.at(-1) ?? {})
      })
  }
  endOwnStep()
  noteScreen()
}

function noteScreen(): void {
  if (!isFollowing) return
  trail = hasScreens ? followTrail(trail, buildMobilePageState()) : followCovers()
  if (ownStep === undefined) catchUp()
}

/** A phone that is held sideways keeps its screens: browsers would skip them, were they added when it is turned back. */
function followCovers(): Trail {
  const covers = openDialogs.count()
  return covers > 0 ? followTrail(trail, { covers }) : trail.filter((screen) => !screen.covers)
}

function catchUp(): void {
  const held = readEntry() ?? []
  const shared = sharedDepth(held, trail)
  // The entry at which the two part can be written over, if the trail goes on there.
  const depth = shared === held.length ? shared : Math.min(shared + 1, trail.length)
  if (depth < held.length) return step(depth - held.length)
  const kept = trail.slice(0, depth)
  if (JSON.stringify(kept.map(parseMobilePageState)) !== JSON.stringify(held))
    writeEntry('replaceState', kept)
  if (!mayAdd) {
    const left = sharedDepth(trail, furthest) - depth
    return left > 0 ? step(left) : undefined
  }
  for (let length = depth + 1; length <= trail.length; length += 1)
    writeEntry('pushState', trail.slice(0, length))
}

/** How many of its first screens a trail has in common with another one. */
function sharedDepth(one: Trail, other: Trail): number {
  const differing = one.findIndex(
    (screen, index) => !other[index] || routeKey(screen) !== routeKey(other[index]),
  )
  return differing < 0 ? one.length : differing
}

function step(by: number): void {
  ownStep = setTimeout(() => {
    endOwnStep()
    furthest = []
    if (by < 0) writeEntry('replaceState', [])
    noteScreen()
  }, STEP_LIMIT_MS)
  history.go(by)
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
  // Entries ahead stay, but lead nowhere once one below them stands for another screen.
  if (how === 'pushState' || sharedDepth(screens, furthest) < screens.length) furthest = screens
}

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
 * Makes the back gesture work for a phone's screens. The trail, which is the list of screens from the first
 * to the current one, is the source of truth and changes at once with the stores. The browser's history
 * follows as soon as it can. Each entry contains its screen and all those below, so that a reload keeps the
 * whole way back. Only a step by the user in the history changes the stores.
 *
 * After such a step, no entry may be added until the user has touched the page or pressed a key: browsers
 * would skip the page's entries, and the next step back would leave the app. So new entries wait until then,
 * and a dialog that stays open reuses the entry that the user has just left.
 */

const ENTRY_KEY = '__quorvaneMobilePage'
/**
 * How long to wait for a step through the browser's history. A step to an entry that the browser has dropped
 * never fires an event.
 */
const STEP_LIMIT_MS = 1000

/**
 * After one of these events, browsers accept new history entries of the page, because the user has done
 * something.
 */
const ACTIONS = ['pointerup', 'keydown'] as const

let trail: Trail = []
/**
 * The list of screens in the last entry of the browser's history, which the user may reach by going forward.
 */
let furthest: Trail = []
let mayAdd = true
let hasScreens = true
let isFollowing = false
let ownStep: ReturnType<typeof setTimeout> | undefined
/**
 * Whether the page has just loaded, and must restore its screen from the browser's history. A window that
 * becomes narrow later keeps what it shows.
 */
let isFreshPage = true

/**
 * Connects the app with the browser's history. On a phone, Back returns to the previous screen. On a tablet,
 * it only closes dialogs and other layers that cover the window.
 */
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

/**
 * Goes back one screen, or home from the first one. A dialog may call this before it has closed, so open
 * dialogs don't count as screens here.
 */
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

  // An action often changes several stores, but must only create one history entry. So wait until all of them
  // have changed.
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
    // Close the top dialog and render at once, because the code below checks whether it is still open. A
    // dialog that is busy or asks the user first stays open, and keeps its history entry.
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

/**
 * Returns the list of screens (the trail) while the window is wide, for example because a phone was turned.
 * Keeps the phone's screens in the list, although they aren't shown. Browsers would skip them if they were
 * removed now and added again later.
 */
function followCovers(): Trail {
  const covers = openDialogs.count()
  return covers > 0 ? followTrail(trail, { covers }) : trail.filter((screen) => !screen.covers)
}

function catchUp(): void {
  const held = readEntry() ?? []
  const shared = sharedDepth(held, trail)
  // How many entries of the browser's history to keep. These are the entries that match the list of screens
  // (the trail), and the next one, because it can be overwritten with the next screen.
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

/** Returns how many screens two lists have in common at their start. */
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

/** Reads the current entry of the browser's history. Returns undefined if other code has written it. */
function readEntry(): Trail | undefined {
  const entry: unknown = isRecord(history.state) ? history.state[ENTRY_KEY] : undefined
  if (!isRecord(entry)) return undefined
  const below: unknown[] = Array.isArray(entry.below) ? entry.below : []
  return [...below, entry].map(parseMobilePageState).filter((screen) => routeKey(screen) !== 'home')
}

function writeEntry(how: 'pushState' | 'replaceState', screens: Trail): void {
  const others = isRecord(history.state) ? history.state : {}
  history[how]({ ...others, [ENTRY_KEY]: { ...screens.at(-1), below: screens.slice(0, -1) } }, '')
  // After the user has gone back, the browser still has the later history entries. They are obsolete once a
  // new entry replaces them, or an earlier one shows another screen. So forget their screens then.
  if (how === 'pushState' || sharedDepth(screens, furthest) < screens.length) furthest = screens
}

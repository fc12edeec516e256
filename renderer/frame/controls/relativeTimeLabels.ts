import { i18n } from '../text/i18n.ts'
import { formatRelativeTime } from './formatRelativeTime.ts'

const MINUTE_MS = 60_000
const HOUR_MS = 3_600_000

interface RelativeTimeLabel {
  element: Element
  iso: string
  text: string
}

/* All labels of a page share one timer. It runs every minute while one is recent, otherwise every hour. */
const labels = new Set<RelativeTimeLabel>()
let timer: ReturnType<typeof setInterval> | undefined
let period = 0
let isRefreshDue = false

function refreshIfAny() {
  if (labels.size > 0) refreshLabels()
}
i18n.on('change', refreshIfAny)
// Update the labels when the window gets the focus, because timers stop while the computer sleeps. Last
// night's threads would otherwise look an hour old.
globalThis.addEventListener?.('focus', refreshIfAny)
globalThis.document?.addEventListener('visibilitychange', refreshIfAny)

/** Shows a relative time in the element, and keeps it up to date. Returns a function that stops this. */
export function registerRelativeTime(element: Element, iso: string): () => void {
  const label = { element, iso, text: formatRelativeTime(iso) }
  element.textContent = label.text
  labels.add(label)
  if (period === 0) startTimer(MINUTE_MS)
  else refreshSoon()
  return () => {
    labels.delete(label)
    if (labels.size > 0) return refreshSoon()
    clearInterval(timer)
    period = 0
  }
}

/** Updates all labels together: the same thread may be in two lists, and must show the same age in both. */
function refreshSoon() {
  if (isRefreshDue) return
  isRefreshDue = true
  queueMicrotask(() => {
    isRefreshDue = false
    refreshIfAny()
  })
}

function startTimer(next: number) {
  clearInterval(timer)
  period = next
  timer = setInterval(refreshLabels, next)
}

function reschedule() {
  const now = Date.now()
  let next = HOUR_MS
  for (const { iso } of labels) {
    if (now - Date.parse(iso) >= HOUR_MS || Number.isNaN(Date.parse(iso))) continue
    next = MINUTE_MS
    break
  }
  if (next !== period) startTimer(next)
}

function refreshLabels() {
  for (const label of labels) {
    const text = formatRelativeTime(label.iso)
    if (text === label.text) continue
    label.text = text
    label.element.textContent = text
  }
  reschedule()
}

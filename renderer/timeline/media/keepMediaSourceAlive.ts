/*
 * Keeps one temporary media address usable from its creation until it is stopped or expires. Each
 * published address sets a timer for its expiry and, if there is time, one for its renewal, which
 * publishes again. Stopping aborts the shared signal, which every asynchronous step checks before
 * it acts on a late answer.
 */
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { ChatMediaSource } from './chatMediaSource.ts'

export type MediaSourceState = { source?: ChatMediaSource; failed: boolean }

const RENEW_AHEAD_MS = 30_000
const RETRY_DELAYS_MS = [5000, 10_000, 20_000]

type Listener = { onChange: (state: MediaSourceState) => void; onEnd: (url: string) => void }

/**
 * Requests a temporary address for a host's media file, and renews it as long as the host allows. Returns a
 * function that releases the address.
 */
export function keepMediaSourceAlive(
  create: (signal: AbortSignal) => Promise<ChatMediaSource>,
  { onChange, onEnd }: Listener,
): () => void {
  const controller = new AbortController()
  const { signal } = controller
  let live: ChatMediaSource | undefined
  let expiryTimer: ReturnType<typeof setTimeout> | undefined
  let renewalTimer: typeof expiryTimer

  // Clearing `live` makes a second call harmless: `onEnd` and `release` run once per source. The
  // listener's `onChange` isn't called, unlike in `fail`.
  function stop(): void {
    controller.abort()
    clearTimeout(expiryTimer)
    clearTimeout(renewalTimer)
    if (live) onEnd(live.url)
    ignoreFailure(live?.release())
    live = undefined
  }

  function fail(): void {
    if (signal.aborted) return
    stop()
    onChange({ failed: true })
  }

  function publish(source: ChatMediaSource, mayRenew: boolean): void {
    // Set this before the check below, so that a source that arrives expired is still released by
    // `fail`. The negated comparison also catches a date that can't be parsed, which gives NaN.
    live = source
    const left = msUntil(source.expiresAt)
    if (!(left > 0)) return fail()
    onChange({ source, failed: false })
    clearTimeout(expiryTimer)
    expiryTimer = setTimeout(fail, left)
    // An address valid for 5 minutes is renewed after 4.5. One with 30 s or less left just runs
    // out.
    if (mayRenew && left > RENEW_AHEAD_MS) renewLater(source, left - RENEW_AHEAD_MS, 0)
  }

  function renewLater(source: ChatMediaSource, delay: number, attempt: number): void {
    renewalTimer = setTimeout(() => ignoreFailure(renew(source, attempt)), delay)
  }

  async function renew(source: ChatMediaSource, attempt: number): Promise<void> {
    const answer = await source.renew(signal).catch(() => undefined)
    if (signal.aborted) return
    // Only the expiry is taken from the answer. If it isn't later than before, the host grants no
    // more time, so publish it without another renewal.
    if (answer?.ticket === source.ticket && msUntil(answer.expiresAt) > 0) {
      return publish(
        { ...source, expiresAt: answer.expiresAt },
        Date.parse(answer.expiresAt) > Date.parse(source.expiresAt),
      )
    }
    const delay = RETRY_DELAYS_MS[attempt]
    // Retry only if the pause ends before the address expires. With 15 s left, a pause of 20 s
    // doesn't fit, and the expiry timer reports the failure.
    if (delay && delay < msUntil(source.expiresAt)) renewLater(source, delay, attempt + 1)
  }

  // If the source arrives after `stop`, that call couldn't release it, so do it here.
  create(signal).then(
    (source) => (signal.aborted ? ignoreFailure(source.release()) : publish(source, true)),
    fail,
  )
  return stop
}

const msUntil = (time: string) => Date.parse(time) - Date.now()

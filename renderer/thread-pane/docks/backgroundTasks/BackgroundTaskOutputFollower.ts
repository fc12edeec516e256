/*
 * Keeps the latest output of one task as a state that listeners can subscribe to. `start` supplies
 * the read function, and each successful pass schedules the next one until the polling is stopped.
 */
import * as z from 'zod'
import { lazy } from '../../../contracts/kit.ts'
import { translateErrorMessage } from '../../../frame/text/describeError.ts'
import { t } from '../../../frame/text/t.ts'

const POLL_INTERVAL_MS = 2000

const OutputSchema = lazy(() =>
  z.object({ output: z.string(), totalBytes: z.number(), truncated: z.boolean() }),
)

export type BackgroundTaskOutputState =
  | { status: 'idle' | 'loading' }
  | ({ status: 'ready'; refreshing: boolean } & z.infer<typeof OutputSchema>)
  | { status: 'error'; message: string }

/** Polls a task's output while it is shown. After a failure, waits for `retry`. */
export class BackgroundTaskOutputFollower {
  #state: BackgroundTaskOutputState = { status: 'idle' }
  #listeners = new Set<() => void>()
  #read: (() => Promise<unknown>) | undefined
  #isReading = false
  #timer: ReturnType<typeof setTimeout> | undefined

  getState = (): BackgroundTaskOutputState => this.#state

  subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  /**
   * Starts the polling, and returns a function that stops it. If a read is still running when the polling
   * stops, the next start uses the result of that read.
   */
  start(read: () => Promise<unknown>): () => void {
    this.#read = read
    // An error outlasts a stop, so showing the task again doesn't repeat a failed read by itself.
    if (this.#state.status !== 'error') void this.#pass()
    return () => {
      // A read that is still running sees this when it ends and schedules no further pass.
      this.#read = undefined
      clearTimeout(this.#timer)
    }
  }

  retry = (): void => void this.#pass()

  async #pass(): Promise<void> {
    // Prevents overlapping reads, so `retry` does nothing while one is running or after a stop.
    if (!this.#read || this.#isReading) return
    this.#isReading = true
    // Keeps the old output on show during a refresh. Only other states turn into `loading`.
    this.#set(this.#state.status === 'ready' ? { ...this.#state, refreshing: true } : { status: 'loading' })
    const state = await this.#read().then(readOutput, (error: unknown) =>
      failure(translateErrorMessage(error)),
    )
    this.#isReading = false
    this.#set(state)
    // The pause begins when a read ends: one that takes 3 s is followed by the next after 5 s from
    // its start.
    if (this.#read !== undefined && state.status === 'ready')
      this.#timer = setTimeout(this.retry, POLL_INTERVAL_MS)
  }

  #set(state: BackgroundTaskOutputState): void {
    this.#state = state
    for (const listener of this.#listeners) listener()
  }
}

function readOutput(answer: unknown): BackgroundTaskOutputState {
  const { data } = OutputSchema.safeParse(answer)
  return data
    ? { status: 'ready', refreshing: false, ...data }
    : failure(t("The task's output couldn't be read."))
}

const failure = (message: string): BackgroundTaskOutputState => ({ status: 'error', message })

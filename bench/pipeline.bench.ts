/*
 * Measures everything from a host's message to the rows of a conversation, and the memory
 * that is in use after twelve agents have worked for three hours. Frames are simulated, and
 * only run when this benchmark calls them.
 */
import type { RuntimeEvent } from '../renderer/contracts/records/threads/runtimeEvent.ts'
import { testThread } from '../renderer/state/app/testStore.ts'
import { useAppStore } from '../renderer/state/app/store.ts'
import { evictUnusedHistories } from '../renderer/threads/history/memory/evictUnusedHistories.ts'
import { estimateThreadRuntimeBytes } from '../renderer/threads/history/memory/selectRuntimeEvictions.ts'
import { RUNTIME_MEMORY, TAIL_BUDGET_BYTES } from '../renderer/threads/limits.ts'
import { selectFinalAnswerProjection } from '../renderer/state/conversation/projection/finalAnswers.ts'
import { selectThreadPlanDock } from '../renderer/state/conversation/projection/planDock.ts'
import { selectTimelineEntries } from '../renderer/state/conversation/projection/selectTimelineEntries.ts'
import { compactThreadRuntimeWindow } from '../renderer/threads/history/memory/compactThreadRuntimeWindow.ts'
import { intakeSupervisorEvent } from '../renderer/threads/events/intakeSupervisorEvent.ts'
import {
  getRuntimeEventPipeline,
  runtimeEventPipelineHooks,
} from '../renderer/threads/events/getRuntimeEventPipeline.ts'
import { workEvent } from './workEvent.ts'

const EVENTS_PER_SECOND = 200_000
const PASS_LIMIT_MS = 8

let frames: (() => void)[] = []
Object.assign(globalThis, {
  document: { hidden: false, addEventListener: () => undefined, removeEventListener: () => undefined },
  requestAnimationFrame: (callback: () => void) => frames.push(callback),
  cancelAnimationFrame: () => undefined,
})

let sequence = 0
// The first run only warms up the JavaScript engine, since real windows run for hours.
measureRoad(1, false)
for (const threadCount of [1, 20]) measureRoad(threadCount)
measureMemory(12, 3)
process.exit()

/**
 * Measures agents that write answers and call a tool every 100 words, in
 * messages of 25 events for each thread.
 */
function measureRoad(threadCount: number, isReported = true): void {
  const ids = openThreads(threadCount, threadCount)
  const passes: number[] = []
  runtimeEventPipelineHooks.wrapApply = (apply, { drainedEvents }) => {
    const time = measure(apply)
    if (drainedEvents === 512) passes.push(time)
  }
  const messages = Array.from({ length: 200_000 / (25 * threadCount) }, (_, index) => makeMessage(ids, index))
  let total = 0
  for (let next = 0; next < messages.length;) {
    // Process the messages that would arrive between two frames of a busy window.
    total += measure(() => {
      for (let events = 0; events < 2000 && next < messages.length; events += 25 * threadCount) {
        intakeSupervisorEvent(messages[next++], { runtimeSequence: ++sequence })
      }
    })
    total += measure(() => {
      while (frames.length > 0) runFrame()
    })
    total += measure(() => look(ids))
  }
  runtimeEventPipelineHooks.wrapApply = undefined
  if (!isReported) return
  const perSecond = (200_000 / total) * 1000
  report(`events a second, ${threadCount} threads`, perSecond, '', perSecond >= EVENTS_PER_SECOND)
  // Ignore the slowest passes, which only show that other programs were busy.
  const slow = passes.sort((a, b) => b - a)[Math.floor(passes.length / 20)] ?? 0
  report('  95 of 100 passes of 512 events take less than', slow, 'ms', slow <= PASS_LIMIT_MS)
}

/**
 * Every five seconds, each agent writes a message and runs a command that prints 10 KB. One agent is visible.
 */
function measureMemory(threadCount: number, hours: number): void {
  const ids = openThreads(threadCount, 1)
  const before = heapMegabytes()
  let now = Date.now()
  Date.now = () => now
  for (let second = 0; second < hours * 3600; second += 5, now += 5000) {
    for (const threadId of ids) {
      const command = `c${second}`
      const answer = `a${second}`
      const output = `${second} ${'line of output\n'.repeat(700)}`
      send(threadId, [
        { type: 'item.started', threadId, itemId: answer, itemType: 'assistant_message', payload: {} },
        {
          type: 'content.delta',
          threadId,
          itemId: answer,
          stream: 'assistant_text',
          delta: 'Word '.repeat(60),
        },
        { type: 'item.completed', threadId, itemId: answer },
        { type: 'item.started', threadId, itemId: command, itemType: 'command_execution', payload: {} },
        { type: 'content.delta', threadId, itemId: command, stream: 'command_output', delta: output },
        { type: 'item.completed', threadId, itemId: command, payload: { exitCode: 0 } },
      ])
      getRuntimeEventPipeline().flushSync(threadId)
    }
    // Free memory here. In a real window, timers do this.
    compactThreadRuntimeWindow(ids)
    if (second % 10 === 0) evictUnusedHistories()
  }
  const state = useAppStore.getState()
  const bytes = ids.reduce((sum, id) => sum + estimateThreadRuntimeBytes(state, id), 0)
  // The memory limit only covers hidden threads, so add the limit for the visible one.
  const isWithinBudget = bytes <= RUNTIME_MEMORY.maxBytes + TAIL_BUDGET_BYTES
  report(`estimate for ${threadCount} threads after ${hours} hours`, bytes / 2 ** 20, 'MB', isWithinBudget)
  report('  what the heap grew by', heapMegabytes() - before, 'MB', true)
}

function openThreads(count: number, shown: number): string[] {
  getRuntimeEventPipeline().clear()
  const ids = Array.from({ length: count }, (_, index) => `${count}-${index}`)
  useAppStore.setState({
    ...useAppStore.getInitialState(),
    threads: ids.map((id) => testThread(id, { status: 'working' })),
    view: { kind: 'thread', panes: ids.slice(0, shown) },
  })
  return ids
}

function makeMessage(ids: readonly string[], index: number): object {
  const batches = ids.map((threadId) => ({
    threadId,
    events: Array.from({ length: 25 }, (_, offset) => workEvent(threadId, index * 25 + offset)),
  }))
  return asReceived({ type: 'thread-runtime-events-multi', batches })
}

function send(threadId: string, events: RuntimeEvent[]): void {
  intakeSupervisorEvent(asReceived({ type: 'thread-runtime-events', threadId, events }), {
    runtimeSequence: ++sequence,
  })
}

/** Copies a message, so that its texts don't share memory with others, as if it came from the network. */
function asReceived(message: object): object {
  return JSON.parse(JSON.stringify(message)) as object
}

function runFrame(): void {
  const due = frames
  frames = []
  for (const callback of due) callback()
}

/** Calculates what a window shows of these threads, as it does after each change. */
function look(ids: readonly string[]): void {
  const state = useAppStore.getState()
  for (const id of ids) {
    const plan = selectThreadPlanDock(state, id)
    selectTimelineEntries(state, id, plan?.sourceItemId)
    selectFinalAnswerProjection(state, id)
  }
}

function heapMegabytes(): number {
  globalThis.gc?.()
  return process.memoryUsage().heapUsed / 2 ** 20
}

function measure(work: () => void): number {
  const start = performance.now()
  work()
  return performance.now() - start
}

function report(name: string, value: number, unit: string, isFine: boolean): void {
  const shown = value.toLocaleString('en', { maximumFractionDigits: unit === 'ms' ? 1 : 0 })
  console.log(`${name}: ${shown} ${unit}`.trimEnd() + (isFine ? '' : ' (over the limit)'))
  if (!isFine) process.exitCode = 1
}

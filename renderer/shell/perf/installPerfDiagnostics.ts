/*
 * Connects one PerfDiagnostics instance to the browser's performance observers, a frame monitor,
 * and the flush and apply hooks of the runtime event pipeline. Installing sets these up in that
 * order and then puts a handle on the target object. A module-wide flag makes further calls return
 * undefined until the returned `dispose` has run, which takes the connections down again.
 */
import { runtimeEventPipelineHooks } from '../../threads/events/getRuntimeEventPipeline.ts'
import { PerfDiagnostics, type PerfOptions, type PerfSnapshot } from './PerfDiagnostics.ts'

export type PerfHandle = { snapshot: () => PerfSnapshot; setPhase: (name: string) => void }

const HANDLE = '__quorvanePerfDiagnostics'

let isInstalled = false

/**
 * Starts recording how responsive the window is, at most once per window. Makes `snapshot` and `setPhase`
 * available to the console and to benchmarks.
 */
export function installPerfDiagnostics({
  target = window,
  ...options
}: PerfOptions & { target?: object } = {}) {
  if (isInstalled) return undefined
  isInstalled = true
  const diagnostics = new PerfDiagnostics({
    // The caller's options are spread after these two defaults, so a test or benchmark can bring
    // its own frame scheduling.
    scheduleFrame: (callback) => requestAnimationFrame(callback),
    cancelFrame: (id) => cancelAnimationFrame(id),
    ...options,
  })
  const disconnect = installPerfObservers(diagnostics)
  diagnostics.startFrameMonitor()
  const measure = (name: string) => (run: () => void, statistics: object) => {
    const span = diagnostics.beginSpan(name)
    // The statistics are copied only after `run` has returned, so values written to that object
    // during the run become part of the span.
    run()
    span.end({ ...statistics })
  }
  runtimeEventPipelineHooks.wrapFlush = measure('events.flush')
  runtimeEventPipelineHooks.wrapApply = measure('events.apply')
  const handle: PerfHandle = {
    snapshot: () => diagnostics.snapshot(),
    setPhase: (name) => diagnostics.setPhase(name),
  }
  Reflect.set(target, HANDLE, handle)
  return {
    diagnostics,
    dispose() {
      isInstalled = false
      delete runtimeEventPipelineHooks.wrapFlush
      delete runtimeEventPipelineHooks.wrapApply
      disconnect()
      diagnostics.dispose()
      // A handle that something else has put in this place since then is left alone.
      if (Reflect.get(target, HANDLE) === handle) Reflect.deleteProperty(target, HANDLE)
    },
  }
}

function installPerfObservers(diagnostics: PerfDiagnostics): () => void {
  const supported = globalThis.PerformanceObserver?.supportedEntryTypes ?? []
  const feeds = [
    ['eventTiming', 'event', 'recordEventTimingEntries'],
    ['longTask', 'longtask', 'recordLongTaskEntries'],
    ['longAnimationFrame', 'long-animation-frame', 'recordLongAnimationFrameEntries'],
  ] as const
  const observers = feeds.flatMap(([kind, type, record]) => {
    diagnostics.markObserver(kind, supported.includes(type) ? 'supported' : 'unsupported')
    // The empty array makes flatMap skip this type, so it gets no observer to disconnect later.
    if (!supported.includes(type)) return []
    const observer = new PerformanceObserver((list) => diagnostics[record](list.getEntries()))
    // Only event entries take the threshold into account. The other two types ignore it.
    const init = { type, durationThreshold: diagnostics.thresholds.effectiveMs }
    observer.observe(init)
    return observer
  })
  return () => observers.forEach((observer) => observer.disconnect())
}

import { vi } from 'vitest'
import { appNotices } from '../state/app/notices.ts'
import { useAppStore } from '../state/app/store.ts'
import { fillThreadPorts, ports } from './ports.ts'
import { getRuntimeEventPipeline, sequenceResumeTracker } from './events/getRuntimeEventPipeline.ts'
import type { TestThreadHost } from './testThreadHost.ts'

const initialPorts = { ...ports }
const initialState = useAppStore.getInitialState()

/** For tests: a window that shows the host's thread, with a clock that stands still until it is moved on. */
export function openTestWindow(host: TestThreadHost, isShown = true): void {
  vi.useFakeTimers()
  vi.stubGlobal('document', {
    hidden: false,
    addEventListener: () => undefined,
    removeEventListener: () => undefined,
  })
  vi.stubGlobal('requestAnimationFrame', (callback: () => void) => setTimeout(callback, 16))
  vi.stubGlobal('cancelAnimationFrame', clearTimeout)
  fillThreadPorts(host.ports())
  useAppStore.setState({
    threads: [host.thread],
    view: isShown ? { kind: 'thread', panes: [host.thread.id] } : { kind: 'home' },
  })
}

export function closeTestWindow(): void {
  getRuntimeEventPipeline().clear()
  sequenceResumeTracker.clearSequenceTracking()
  for (const { id } of useAppStore.getState().threads) appNotices.threadForgotten.send(id)
  useAppStore.setState(initialState, true)
  Object.assign(ports, initialPorts)
  vi.unstubAllGlobals()
  vi.useRealTimers()
}

/** Long enough for reads, frames and everything that waits, except retries. */
export const settle = (ms = 500) => vi.advanceTimersByTimeAsync(ms)

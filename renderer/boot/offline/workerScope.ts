/*
 * The parts of the global scope that the service worker uses. TypeScript's own types for workers conflict
 * with those for pages, and this folder shares modules with pages.
 */

export interface ExtendableEvent extends Event {
  /**
   * Keeps the worker running until the promise settles. If it rejects during `install`, the
   * browser discards the new worker.
   */
  waitUntil(work: Promise<unknown>): void
}
export interface FetchEvent extends ExtendableEvent {
  readonly request: Request
  /**
   * Must be called while the event is being dispatched, not after an `await`.
   */
  respondWith(answer: Promise<Response>): void
}
export interface WorkerMessageEvent extends ExtendableEvent {
  readonly data: unknown
  /**
   * Only a worker has `scriptURL` and only a client has `type`, so check for these members to tell
   * them apart.
   */
  readonly source: WindowClient | ServiceWorker | null
}
export interface PushEvent extends ExtendableEvent {
  /**
   * Null if the push message was sent without content.
   */
  readonly data: { text(): string } | null
}
export interface NotificationClickEvent extends ExtendableEvent {
  readonly notification: Notification
}

export interface WindowClient {
  readonly id: string
  readonly type: string
  readonly url: string
  readonly visibilityState: DocumentVisibilityState
  postMessage(message: unknown, transfer?: Transferable[]): void
  /**
   * Rejects if this worker doesn't control the page.
   */
  navigate(url: string): Promise<WindowClient | null>
  focus(): Promise<WindowClient>
}

interface WorkerEvents {
  install: ExtendableEvent
  activate: ExtendableEvent
  fetch: FetchEvent
  message: WorkerMessageEvent
  push: PushEvent
  notificationclick: NotificationClickEvent
}

export interface WorkerScope {
  readonly location: Location
  readonly registration: ServiceWorkerRegistration
  readonly clients: {
    claim(): Promise<void>
    matchAll(options: { type: 'window'; includeUncontrolled?: boolean }): Promise<WindowClient[]>
    openWindow(url: string): Promise<WindowClient | null>
  }
  skipWaiting(): Promise<void>
  addEventListener<Type extends keyof WorkerEvents>(
    type: Type,
    listener: (event: WorkerEvents[Type]) => void,
  ): void
}

/**
 * The cast isn't checked. Outside a service worker, members such as `clients` are undefined unless
 * a test supplies them.
 */
export const scope = globalThis as unknown as WorkerScope

import type { Thread } from '../../contracts/records/threads/thread.ts'

export type Notice<Args extends unknown[]> = {
  send: (...args: Args) => void
  /** Returns the function that stops listening. */
  listen: (listener: (...args: Args) => void) => () => void
}

export type CreatedThread = {
  id: string
  remoteServerId?: string
  worktreeProvisioning?: boolean
  suppressHostCreateIntent?: boolean
}

/**
 * Events that the store sends to modules that it must not import, such as the caches for the timeline, and
 * the records of threads that their host may not have yet.
 */
export type AppNotices = {
  /** Sent when a thread has left this window's lists. Listeners drop everything they cached under its id. */
  threadForgotten: Notice<[threadId: string]>
  /** Sent when a thread is archived or deleted. This window no longer needs its events. */
  threadPutAway: Notice<[threadId: string]>
  /** Sent when a thread shown in this window was archived elsewhere. */
  shownThreadArchived: Notice<[threadId: string]>
  /**
   * Sent when the user creates a thread or moves it to another workspace (a named set of projects). This
   * notice and `threadCreated` aren't sent for changes that come from the host.
   */
  threadWorkspaceSet: Notice<[thread: Thread, workspaceId: string | undefined]>
  threadCreated: Notice<[created: CreatedThread]>
  /**
   * Registers a function that returns whether the store is just applying data from the host. During that
   * time, `threadWorkspaceSet` and `threadCreated` aren't sent, because they only report what the user has
   * done.
   */
  setHostOriginatedApplication: (predicate: (() => boolean) | null) => void
}

export function createNotices(): AppNotices {
  let isHostOriginatedApplication: (() => boolean) | null = null
  const isLocalChange = () => !isHostOriginatedApplication?.()
  return {
    threadForgotten: createNotice(),
    threadPutAway: createNotice(),
    shownThreadArchived: createNotice(),
    threadWorkspaceSet: createNotice(isLocalChange),
    threadCreated: createNotice(isLocalChange),
    setHostOriginatedApplication: (predicate) => {
      isHostOriginatedApplication = predicate
    },
  }
}

function createNotice<Args extends unknown[]>(mayBeSent = () => true): Notice<Args> {
  const listeners = new Set<(...args: Args) => void>()
  return {
    send: (...args) => {
      if (mayBeSent()) for (const listener of listeners) listener(...args)
    },
    listen: (listener) => {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
}

export const appNotices = createNotices()

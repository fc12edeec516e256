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
 * What the store tells modules that it must not import: caches of the timeline and of the host bridge, and the
 * catalogue that mirrors local rows to their host.
 */
export type AppNotices = {
  /** The thread left this window's lists: drop every cache kept under its id. */
  threadForgotten: Notice<[threadId: string]>
  /** The thread is archived or deleted: nobody will watch its events for now. */
  threadPutAway: Notice<[threadId: string]>
  /** Somebody else has archived what was on this screen. */
  shownThreadArchived: Notice<[threadId: string]>
  /** Not sent while rows that came from the host are being applied. */
  threadWorkspaceSet: Notice<[thread: Thread, workspaceId: string | undefined]>
  threadCreated: Notice<[created: CreatedThread]>
  /** Registered by whoever applies host rows; tells whether it is doing so right now. */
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

/** The notices of this window's store. */
export const appNotices = createNotices()

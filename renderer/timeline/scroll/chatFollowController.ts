import { createContext, useContext } from 'react'

/**
 * Tells the rows of a conversation whether the view follows its end. If it doesn't, they must not move what
 * the user is reading.
 */
export type ChatFollowController = {
  isFollowing: () => boolean
  pause: () => void
  resume: () => void
  subscribe: (listener: (isFollowing: boolean) => void) => () => void
}

export const ChatFollowContext = createContext<ChatFollowController | undefined>(undefined)

export const useChatFollowController = () => useContext(ChatFollowContext)

export function createChatFollowController(): ChatFollowController {
  const listeners = new Set<(isFollowing: boolean) => void>()
  let isFollowing = true
  function set(next: boolean): void {
    if (next === isFollowing) return
    isFollowing = next
    for (const listener of listeners) listener(next)
  }
  return {
    isFollowing: () => isFollowing,
    pause: () => set(false),
    resume: () => set(true),
    subscribe(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}

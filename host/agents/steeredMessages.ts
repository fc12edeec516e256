import type { SessionUpdate } from '@agentclientprotocol/sdk/unstable'

/**
 * Tracks the messages that the user sends while a turn is running. The model reads them between two of its
 * steps. If the agent is stopped before that, it drops them, even those that it had accepted.
 */
export type SteeredMessages = {
  /**
   * Call when a turn begins. `onDropped` is called if the agent reports that it has dropped the message that
   * began the turn, without having read it. That happens when it was still busy with work of its own.
   */
  begin(onDropped?: () => void): void
  /**
   * Call when a message is sent during the turn. If the turn is cut off, `wasRead` finds out whether the model
   * has read the message without the agent reporting that.
   */
  hand(onRead?: () => void, wasRead?: () => Promise<boolean>): Handed
  /**
   * Call when the agent has accepted or refused a message that was sent during the turn. Until then, no
   * update counts as a sign that the model has read the message.
   */
  answer(handed: Handed, isTaken: boolean): void
  note(update: SessionUpdate): void
  /** Call when the agent reports what has happened to a message. Only some agents do. */
  noteFate(messageId: string, fate: string): void
  /**
   * Call when the agent is stopped. From then on, no update counts as a sign that the model has read a
   * message. `stopAgain` is called if the agent begins with a message all the same.
   */
  stop(stopAgain: () => void): void
  end(wasCutOff: boolean): Promise<void>
}

type Handed = {
  onRead?: (() => void) | undefined
  wasRead?: (() => Promise<boolean>) | undefined
  onDropped?: (() => void) | undefined
  isTaken: boolean
}

export function trackSteeredMessages(): SteeredMessages {
  const unread = new Set<Handed>()
  /**
   * Messages whose id isn't known yet, the oldest first. Agents choose the ids, and report them in the order
   * in which they got the messages, so each reported id belongs to the first message here.
   */
  let unnamed: Handed[] = []
  const named = new Map<string, Handed>()
  let tellsFates = false
  /** Defined from the moment when the agent is stopped until the next turn. */
  let stopAgain: (() => void) | undefined

  function read(handed: Handed): void {
    handed.onDropped = undefined
    if (unread.delete(handed)) handed.onRead?.()
  }

  return {
    begin(onDropped) {
      stopAgain = undefined
      unread.clear()
      unnamed = [{ onDropped, isTaken: true }]
    },
    hand(onRead, wasRead) {
      const handed = { onRead, wasRead, isTaken: false }
      unread.add(handed)
      unnamed.push(handed)
      return handed
    },
    answer(handed, isTaken) {
      handed.isTaken = isTaken
      if (isTaken) return
      unread.delete(handed)
      unnamed = unnamed.filter((other) => other !== handed)
    },
    note({ sessionUpdate }) {
      // Codex reports its usage after each step. Its model then reads the messages that Codex has accepted.
      if (sessionUpdate !== 'usage_update' || tellsFates || stopAgain) return
      for (const handed of unread) if (handed.isTaken) read(handed)
    },
    noteFate(messageId, fate) {
      tellsFates = true
      const handed = fate === 'queued' ? unnamed.shift() : named.get(messageId)
      if (!handed) return
      if (fate === 'queued') named.set(messageId, handed)
      else if (fate === 'started') {
        read(handed)
        stopAgain?.()
      } else {
        named.delete(messageId)
        if (fate === 'cancelled') handed.onDropped?.()
      }
    },
    stop: (again) => void (stopAgain = again),
    async end(wasCutOff) {
      const left = [...unread].filter(({ isTaken }) => isTaken)
      unread.clear()
      unnamed = []
      for (const { onRead, wasRead } of left) if (!wasCutOff || (await wasRead?.())) onRead?.()
    },
  }
}

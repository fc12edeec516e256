import type { SessionUpdate } from '@agentclientprotocol/sdk/unstable'

/**
 * Tracks which of the user's messages the agent's model has read: the one that began the turn, and those that
 * were sent while it was running. The model reads these between two of its steps. If the agent is stopped
 * before that, it drops them, even those that it had accepted.
 */
export type SteeredMessages = {
  /** Call when a message begins a turn. */
  begin(reports?: PromptReports): void
  /**
   * Call when a message is sent during the turn. `wasRead` finds out whether the model has read the message
   * without the agent reporting that.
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

/** What becomes of a message that begins a turn. */
export type PromptReports = {
  /** Called when the model begins to answer the message. */
  onAnswerBegun?(): void
  /**
   * Called if the agent has dropped the message, because it was stopped while it was still busy with work of
   * its own. Only Claude reports that.
   */
  onDropped?(): void
}

type Handed = {
  onRead?: (() => void) | undefined
  wasRead?: (() => Promise<boolean>) | undefined
  onAnswerBegun?: (() => void) | undefined
  onDropped?: (() => void) | undefined
  isTaken: boolean
}

const OUTPUT: readonly string[] = ['agent_message_chunk', 'agent_thought_chunk', 'tool_call']

/** How long Codex may take to record that its model has read a message. */
const RECORD_MS = 100

export function trackSteeredMessages(): SteeredMessages {
  const unread = new Set<Handed>()
  /** The message that began the turn, until the model begins to answer it. */
  let unanswered: Handed | undefined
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

  function lookUpSoon(handed: Handed): void {
    const lookUp = async () => {
      if (unread.has(handed) && (await handed.wasRead?.())) read(handed)
    }
    setTimeout(() => void lookUp(), RECORD_MS)
  }

  return {
    begin(reports) {
      stopAgain = undefined
      unanswered = { ...reports, isTaken: true }
      unread.clear()
      unread.add(unanswered)
      unnamed = [unanswered]
    },
    hand(onRead, wasRead) {
      const handed = { onRead, wasRead, isTaken: false }
      unread.add(handed)
      unnamed.push(handed)
      return handed
    },
    answer(handed, isTaken) {
      handed.isTaken = isTaken
      // Unless Codex is running a command, its model reads the message at once.
      if (isTaken) return lookUpSoon(handed)
      unread.delete(handed)
      unnamed = unnamed.filter((other) => other !== handed)
    },
    note({ sessionUpdate }) {
      if (stopAgain) return
      // Until its model has read the message, Claude only does work of its own.
      const isBusy = tellsFates && unanswered && unread.has(unanswered)
      if (!isBusy && OUTPUT.includes(sessionUpdate)) {
        unanswered?.onAnswerBegun?.()
        unanswered = undefined
      }
      // Codex reports its usage after each step. Its model then reads the messages that Codex has accepted,
      // unless Codex summarizes the conversation first.
      if (sessionUpdate !== 'usage_update' || tellsFates) return
      for (const handed of [...unread].filter(({ isTaken }) => isTaken)) {
        if (handed.wasRead) lookUpSoon(handed)
        else read(handed)
      }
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
      unanswered = undefined
      unnamed = []
      for (const { onRead, wasRead } of left) if (!wasCutOff || (await wasRead?.())) onRead?.()
    },
  }
}

import { setTimeout as wait } from 'node:timers/promises'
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
   * Call when a message is sent during the turn. `isAccepted` resolves when the agent has accepted or refused
   * it. Until then, no update counts as a sign that the model has read the message.
   */
  steer(message: SteeringMessage, isAccepted: Promise<boolean>): void
  noteUpdate(update: SessionUpdate): void
  /** Call when the agent reports what has happened to a message. Only Claude does. */
  noteFate(messageId: string, fate: string): void
  /**
   * Call when the agent is stopped. From then on, no update counts as a sign that the model has read a
   * message. `stopAgain` is called if the agent begins with a message all the same.
   */
  stop(stopAgain: () => void): void
  /** Call at the end of the turn. Resolves when it is known which messages the model has read. */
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

type SteeringMessage = {
  onRead?: (() => void) | undefined
  /** Looks the message up in the agent's record of what its model has read. Only Codex has one. */
  isRecorded?: (() => Promise<boolean>) | undefined
}

type Message = PromptReports & SteeringMessage & { isAccepted: boolean }

const OUTPUT: readonly string[] = ['agent_message_chunk', 'agent_thought_chunk', 'tool_call']

/** How long Codex may take to record that its model has read a message. */
const RECORD_MS = 100
/** How long a finished turn waits to learn whether the agent has accepted a message. */
const ACCEPT_LIMIT_MS = 5000

export function trackSteeredMessages(): SteeredMessages {
  const unread = new Set<Message>()
  /** The message that began the turn, until the model begins to answer it. */
  let unanswered: Message | undefined
  /** Resolves when the agent has accepted or refused all messages that were sent during the turn. */
  let decided: Promise<unknown> = Promise.resolve()
  /**
   * Messages whose id isn't known yet, the oldest first. Agents choose the ids, and report them in the order
   * in which they got the messages, so each reported id belongs to the first message here.
   */
  let unnamed: Message[] = []
  const named = new Map<string, Message>()
  let reportsFates = false
  /** Defined from the moment when the agent is stopped until the next turn. */
  let stopAgain: (() => void) | undefined

  function read(message: Message): void {
    message.onDropped = undefined
    if (unread.delete(message)) message.onRead?.()
  }

  async function lookUpSoon(message: Message): Promise<void> {
    await wait(RECORD_MS, undefined, { ref: false })
    if (unread.has(message) && (await message.isRecorded?.())) read(message)
  }

  return {
    begin(reports) {
      stopAgain = undefined
      unanswered = { ...reports, isAccepted: true }
      unread.clear()
      unread.add(unanswered)
      unnamed = [unanswered]
    },
    steer(sent, isAccepted) {
      const message: Message = { ...sent, isAccepted: false }
      unread.add(message)
      unnamed.push(message)
      const decision = isAccepted.then((accepts) => {
        message.isAccepted = accepts
        // Unless Codex is running a command, its model reads the message at once.
        if (accepts) return void lookUpSoon(message)
        unread.delete(message)
        unnamed = unnamed.filter((other) => other !== message)
      })
      decided = Promise.all([decided, decision])
    },
    noteUpdate({ sessionUpdate }) {
      if (stopAgain) return
      // Until its model has read the message, Claude only does work of its own.
      const isBusy = reportsFates && unanswered && unread.has(unanswered)
      if (!isBusy && OUTPUT.includes(sessionUpdate)) {
        unanswered?.onAnswerBegun?.()
        unanswered = undefined
      }
      // Codex reports its usage after each step. Its model then reads the messages that Codex has accepted,
      // unless Codex summarizes the conversation first.
      if (sessionUpdate !== 'usage_update' || reportsFates) return
      for (const message of [...unread].filter(({ isAccepted }) => isAccepted)) {
        if (message.isRecorded) void lookUpSoon(message)
        else read(message)
      }
    },
    noteFate(messageId, fate) {
      reportsFates = true
      const message = fate === 'queued' ? unnamed.shift() : named.get(messageId)
      if (!message) return
      if (fate === 'queued') named.set(messageId, message)
      else if (fate === 'started') {
        read(message)
        stopAgain?.()
      } else {
        named.delete(messageId)
        if (fate === 'cancelled') message.onDropped?.()
      }
    },
    stop: (again) => void (stopAgain = again),
    async end(wasCutOff) {
      if (!wasCutOff) await Promise.race([decided, wait(ACCEPT_LIMIT_MS, undefined, { ref: false })])
      decided = Promise.resolve()
      const left = [...unread]
      unread.clear()
      unanswered = undefined
      unnamed = []
      for (const { isAccepted, isRecorded, onRead } of left)
        if (wasCutOff ? await isRecorded?.() : isAccepted) onRead?.()
    },
  }
}

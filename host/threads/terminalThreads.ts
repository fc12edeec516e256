import { randomUUID } from 'node:crypto'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import { locationHostPath } from '../../renderer/contracts/records/projects/location.ts'
import type { Thread } from '../../renderer/contracts/records/threads/thread.ts'
import {
  ERROR_DETAILS_SEPARATOR,
  NO_LIVE_SESSION_CODE,
  WRITTEN_BEFORE,
} from '../../renderer/contracts/wire/names.ts'
import { findCodexSession, followCodexSession } from '../agents/own/codexRecord.ts'
import { createInterfaceFollower } from '../agents/own/followInterface.ts'
import { sessionToResume } from '../agents/sessionToResume.ts'
import { prepareHome } from '../agents/setup/homeFolder.ts'
import { storeOwnFile } from '../files/attachments.ts'
import { HostError } from '../http/hostError.ts'
import { writeIfRoom } from '../store/diskFailure.ts'
import { userEnvironment } from '../terminals/userEnvironment.ts'
import { trustedPlace } from '../trust/trustedPlace.ts'
import { InteractiveAgent, LONGEST_UNREAD_MS, NOT_READ } from './interactiveAgent.ts'
import { mentionedThreads, type PromptInput, refuseOverlongMessage } from './promptInput.ts'
import { hasTurn } from './threadFeed.ts'
import type { TerminalThreads, ThreadParts, ThreadSupervisor } from './threadParts.ts'
import type { LaunchInput, UndeliveredMessage } from './launchInput.ts'
import { transcriptOf } from './transcript.ts'
import { createUndeliveredMessages, NOT_SENT } from './undeliveredMessages.ts'

type Typed = Pick<PromptInput, 'prompt' | 'segments'>

const STATUS_OF = {
  working: 'working',
  blocked: 'needs_approval',
  error: 'error',
  idle: 'idle',
  done: 'idle',
  clear: 'idle',
} as const

/** Messages to a program in a terminal have no item in a history, so they are stored with this id instead. */
const UNREAD = 'held-up'

const LOOK_AGAIN_MS = 1000

/** Exit codes of programs that the user has ended: by a command, Control+C or a signal. */
const USERS_ENDS: ReadonlySet<number> = new Set([0, 129, 130, 143])

/**
 * Adds support for threads that show their agent's own terminal interface instead of a conversation. The host
 * has no history of them. While the program runs, the thread shows as idle, unless the program reports
 * another state.
 */
export function withTerminalThreads(
  chats: ThreadSupervisor,
  { host, feed, agents, histories }: Pick<ThreadParts, 'host' | 'feed' | 'agents' | 'histories'>,
): ThreadSupervisor & TerminalThreads {
  const running = new Map<string, InteractiveAgent>()
  const follow = createInterfaceFollower(host.dataDir)
  const undelivered = createUndeliveredMessages(histories)

  function launch(thread: Thread, input: LaunchInput): void {
    const { id: threadId } = thread
    refuseOverlongMessage(input)
    if (running.has(threadId) && !input.isHandoff) return type(threadId, input)
    const definition = agents.requireForTerminal(thread.agentKind)
    const { label, interactive: file, interactiveSessions: sessions, interactiveArgs = [] } = definition
    if (!file) throw new HostError(409, 'no_terminal_mode', `${label} can't run in a terminal here.`)
    const program = file
    const cwd = locationHostPath(chats.locationOf(threadId))
    const env = { ...definition.env, ...definition.secretEnv }
    prepareHome(definition)
    function run(known: string | undefined, messages: readonly Typed[]) {
      const [since, newId] = [Date.now(), randomUUID()]
      const followed = sessions?.toldBy && follow(sessions.toldBy, { ...userEnvironment(), ...env })
      const session = known ? [sessions!.resume, known] : sessions?.begin ? [sessions.begin, newId] : []
      const place = known && sessions?.folder ? [sessions.folder, cwd] : []
      const args = [...interactiveArgs, ...session, ...place, ...(followed?.args ?? [])]
      let noted = known
      let hasBegun = false
      let turnAt = since
      async function findRecorded(isTurnOver: boolean) {
        const begun = { cwd, since, taken: othersSessions(threadId) }
        if (!noted) return findCodexSession(definition, begun)
        return isTurnOver ? followCodexSession(definition, noted, { ...begun, turnAt }) : noted
      }
      let lookAgain: NodeJS.Timeout | undefined
      /**
       * Stores the id of the agent's session, so that the next start can resume it. Some agents only create a
       * session with the first message.
       */
      async function noteSession(isTurnOver: boolean) {
        clearTimeout(lookAgain)
        const providerSessionId = sessions?.toldBy
          ? ((await followed?.readId()) ?? noted ?? (sessions.begin && newId))
          : await findRecorded(isTurnOver).catch(() => noted)
        if (running.get(threadId) !== agent) return
        // Codex only records its session once the first turn has begun. Don't wait for the turn's end: it may
        // take hours, and the host may end before that.
        if (!providerSessionId && !isTurnOver)
          lookAgain = setTimeout(noteSession, LOOK_AGAIN_MS, false).unref()
        if (!providerSessionId || providerSessionId === noted) return
        noted = providerSessionId
        const discoveredAt = new Date().toISOString()
        feed.update(threadId, { sessionRef: { providerSessionId, discoveredAt, folder: cwd } })
      }
      /** Shows whether a program asks that doesn't report its state. All others have another status then. */
      function noteQuestion(attention: 'needs_approval' | 'none') {
        const thread = host.catalog.thread(threadId)
        if (running.get(threadId) !== agent || thread?.status !== 'idle') return
        if (thread.attention !== attention) feed.update(threadId, { attention })
      }
      const agent: InteractiveAgent = new InteractiveAgent(
        host,
        {
          threadId,
          file: program,
          args,
          place: trustedPlace(cwd),
          env: { ...env, ...followed?.env },
          asksWhy: definition.interactiveAsksWhy,
        },
        {
          onExit(exitCode) {
            unfollow?.()
            if (running.get(threadId) !== agent) return
            // The session couldn't be resumed: it was deleted, or belongs
            // to a folder that the thread has left.
            const startsAnew = known !== undefined && !hasBegun && agent.hasPrinted(sessions!.saysMissing)
            const { unread } = agent
            const isUnreadForSure = hasBegun || agent.unreadMessages().some(({ isEntered }) => !isEntered)
            const wasWorking = host.catalog.thread(threadId)?.status === 'working'
            const isUsersEnd = USERS_ENDS.has(exitCode)
            stop(threadId)
            if (startsAnew)
              return run(
                undefined,
                agent.unreadMessages().map(({ text }) => ({ prompt: text })),
              )
            // If the user has ended the program, only show its unread messages if it has reported its state, or
            // never got them. Otherwise, the host can't know whether the program has read them.
            const isNews = isUsersEnd ? unread !== '' && isUnreadForSure : unread !== '' || wasWorking
            if (!isNews) return
            const reason = isUsersEnd ? NOT_READ : `${label} ended unexpectedly (exit code ${exitCode}).`
            // The terminal shows the reason and the unread messages only until the program's next start, so
            // store them, too.
            const errorMessage = unread ? giveBack(reason, unread) : reason
            feed.update(threadId, { status: 'error', attention: 'error', errorMessage })
          },
          onRefused(error) {
            if (running.get(threadId) !== agent) return
            const { unread } = agent
            stop(threadId)
            const errorMessage = unread ? giveBack(error.message, unread) : error.message
            feed.update(threadId, { status: 'error', attention: 'error', errorMessage })
          },
          onState(state) {
            // Ignore a program that the thread no longer uses. It may still report its state after the host
            // has closed the database.
            if (running.get(threadId) !== agent) return
            hasBegun = true
            keepUnread(threadId)
            if (sessions && (state === 'working' || state === 'done')) void noteSession(state === 'done')
            const status = STATUS_OF[state]
            const thread = host.catalog.thread(threadId)
            if (state === 'working' && thread?.status !== 'working') turnAt = Date.now()
            if (!thread || thread.status === status) return
            // Don't replace the outcome of the last turn with "idle", because the user may not have seen it
            // yet.
            if (status === 'idle' && !hasTurn(thread)) return
            feed.update(threadId, { status, attention: status === 'idle' ? 'none' : status })
          },
          onQuestion: () => noteQuestion('needs_approval'),
          onEntered() {
            noteQuestion('none')
            if (running.get(threadId) === agent) keepUnread(threadId)
          },
        },
      )
      // Only agents with our plugin write their state to the watched file. Agents with hooks report it
      // through the terminal, and write only their session's id to the file.
      const unfollow =
        sessions?.toldBy === 'plugin' ? followed?.watch((state) => agent.noteState(state)) : undefined
      running.set(threadId, agent)
      // Some programs don't report their state. After a while, assume that they have read their first
      // message.
      setTimeout(
        () => running.get(threadId) === agent && keepUnread(threadId),
        LONGEST_UNREAD_MS + 1000,
      ).unref()
      feed.update(threadId, { status: 'idle', attention: 'none', interruptedTurn: null })
      for (const message of messages) type(threadId, message)
    }
    host.store.afterCommit(() => {
      ignoreFailure(chats.close(threadId))
      stop(threadId)
      run(sessions && sessionToResume(definition, thread, cwd), [input])
    })
  }

  const othersSessions = (threadId: string) =>
    new Set(
      host.catalog
        .threads()
        .flatMap(({ id, sessionRef }) => (id !== threadId && sessionRef?.providerSessionId) || []),
    )

  function type(threadId: string, input: Typed): void {
    host.store.afterCommit(() => {
      running.get(threadId)?.paste(forAgent(threadId, input), { submit: true })
      keepUnread(threadId)
    })
  }

  /**
   * Stores the messages that the program hasn't read yet. They would be lost if the host crashed, because a
   * terminal thread has no history.
   */
  function keepUnread(threadId: string): void {
    const prompt = running.get(threadId)?.unread
    const config = host.catalog.thread(threadId)?.config
    const messages = prompt && config ? [{ itemId: UNREAD, input: { prompt, config } }] : undefined
    if (messages || undelivered.all(threadId).length > 0)
      writeIfRoom(() => histories.states.write(threadId, { unheard: messages }))
  }

  /**
   * Returns the text to type into the program. Mentioned conversations are too long for its
   * input field, so they go into a file.
   */
  function forAgent(threadId: string, input: Typed): string {
    let written = textOf(input)
    const files = attachedTo(input)
    const said = mentionedThreads(input.segments ?? [], (id) => transcriptOf(histories, id))
    try {
      if (said.length > 0) {
        const path = storeOwnFile(host.dataDir, threadId, 'mentioned.txt', said.join('\n\n'))
        files.push(path)
        written += `\n\nWhat was said in the conversations that I mention: ${path}`
      }
      if (files.length > 0) keepFiles(threadId, files)
    } catch {
      // Ignore errors: on a full disk, the message is sent without the conversations that it mentions.
    }
    return written
  }

  /**
   * Stores the names of attached files, because uploads that no conversation mentions are deleted after a
   * while.
   */
  function keepFiles(threadId: string, files: readonly string[]): void {
    const { typedFiles = [] } = histories.states.read(threadId)
    histories.states.write(threadId, { typedFiles: [...new Set([...typedFiles, ...files])] })
  }

  function stop(threadId: string): void {
    const agent = running.get(threadId)
    if (!agent) return
    running.delete(threadId)
    agent.close()
    keepUnread(threadId)
    if (host.catalog.thread(threadId)) feed.update(threadId, { status: 'inactive', attention: 'none' })
  }

  /**
   * Ends the program. The thread's error then contains the messages that the program hasn't read, because no
   * history has them. They may have waited for hours until the user trusts the folder.
   */
  function end(threadId: string, reason: string): void {
    const unread = running.get(threadId)?.unread
    stop(threadId)
    if (!unread || !host.catalog.thread(threadId)) return
    feed.update(threadId, { status: 'error', attention: 'error', errorMessage: giveBack(reason, unread) })
  }

  async function stopIdle(threadId: string, since: number): Promise<void> {
    const agent = running.get(threadId)
    const isIdle = () => {
      const { status, sessionRef } = host.catalog.thread(threadId) ?? {}
      // Many agents don't report whether they are working, so recent output counts as work. Don't stop an
      // agent whose session isn't stored, because the next start couldn't resume the conversation.
      return agent !== undefined && agent.lookForUse() <= since && status === 'idle' && Boolean(sessionRef)
    }
    if (!isIdle() || (await agent!.runsCommand())) return
    // Check again, because the program may have got a message in the meantime.
    if (running.get(threadId) === agent && isIdle()) stop(threadId)
  }

  return {
    ...chats,
    giveUp(threadId, reason) {
      const isTerminal = host.catalog.thread(threadId)?.presentationMode === 'terminal'
      chats.giveUp(threadId, isTerminal ? withUnsentMessages(reason, undelivered.all(threadId)) : reason)
    },
    launch(thread, input) {
      if (thread.presentationMode === 'terminal') return launch(thread, input)
      stop(thread.id)
      chats.launch(thread, input)
    },
    hold(thread, input) {
      stop(thread.id)
      chats.hold(thread, input)
    },
    send(input) {
      if (!running.has(input.threadId)) return chats.send(input)
      refuseOverlongMessage(input)
      type(input.threadId, input)
    },
    stage(threadId, input) {
      const agent = running.get(threadId)
      if (!agent) throw new HostError(409, NO_LIVE_SESSION_CODE, "The agent isn't running in a terminal.")
      agent.paste(forAgent(threadId, input), { submit: false })
    },
    async interrupt(threadId) {
      const agent = running.get(threadId)
      if (agent) agent.interrupt()
      else await chats.interrupt(threadId)
    },
    close(threadId) {
      end(threadId, NOT_READ)
      return chats.close(threadId)
    },
    isLive: (threadId) => running.has(threadId) || chats.isLive(threadId),
    liveThreadIds: () => [...running.keys(), ...chats.liveThreadIds()],
    closeIdle(since, onlyThreadId) {
      chats.closeIdle(since, onlyThreadId)
      if (onlyThreadId !== undefined) return
      for (const threadId of running.keys()) ignoreFailure(stopIdle(threadId, since))
    },
    closeAll() {
      for (const threadId of running.keys()) end(threadId, NOT_SENT)
      return chats.closeAll()
    },
  }
}

/**
 * Adds the unsent messages to the reason why they weren't sent. Clients show both as the thread's error,
 * because a terminal thread has no history that could show the messages.
 */
export function withUnsentMessages(reason: string, messages: readonly UndeliveredMessage[]): string {
  const written = messages.flatMap(({ input, isGivenUp }) => (isGivenUp ? [] : textOf(input)))
  return written.length > 0 ? giveBack(reason, written.join('\n\n')) : reason
}

const giveBack = (reason: string, text: string) =>
  `${reason}${reason.includes(ERROR_DETAILS_SEPARATOR) ? '\n\n' : ERROR_DETAILS_SEPARATOR}${WRITTEN_BEFORE}${text}`

/** The message as typed text. The program reads attachments by their paths. */
function textOf(input: Typed): string {
  const { prompt } = input
  return [prompt, ...attachedTo(input).filter((path) => !prompt.includes(path))].join(' ').trim()
}

const attachedTo = ({ segments = [] }: Typed): string[] =>
  segments.flatMap((segment) => (segment.kind === 'attachment' ? segment.path : []))

import { setTimeout as wait } from 'node:timers/promises'
import type { ThreadNotice } from '../../renderer/contracts/records/hosts/hostEvent.ts'
import { BELOW_ALL, DEFAULT_TERMINAL_SIZE, HOST_NOTE_START } from '../../renderer/contracts/wire/names.ts'
import type { TerminalProgramStatus } from '../../renderer/contracts/wire/terminalControlSequences.ts'
import { parseTerminalControlChunk } from '../../renderer/contracts/wire/terminalControlSequences.ts'
import { runsCommand } from '../agents/lostCommands.ts'
import type { HostContext } from '../hostContext.ts'
import { enterText, paste } from '../terminals/enterText.ts'
import type { Terminal } from '../terminals/terminal.ts'
import { userEnvironment } from '../terminals/userEnvironment.ts'
import type { Place } from '../trust/trustedPlace.ts'
import { announceOutcome, readUnlessClosed } from './announceOutcomes.ts'
import { createAttentionReader } from './readAttention.ts'

/**
 * Programs enable bracketed paste when they begin to read input. OpenCode does so before it has drawn its
 * input field, so the host also waits for the first drawing.
 */
const TAKES_PASTES = '\x1b[?2004h'
const SEQUENCES =
  /\x1b(?:\[[0-?]*[ -/]*[@-~]|[\]PX^_](?:[^\x07\x1b]|\x1b(?!\\))*(?:\x07|\x1b\\)|[ -/]*[0-OQ-WYZ\\`-~]|[^]*$)/g
const LONGEST_START_MS = 10_000
/** Matches the start of a command. These characters only have this meaning at the beginning of an input. */
const COMMAND = /^[/!#]/
/**
 * How long to wait after a program has started or got an answer, because it may then ask its next question.
 */
const SETTLING_MS = 500
/**
 * The minimum time between two notifications. Some programs send one and also ring the
 * bell, or ring it for every wrong key.
 */
const QUIET_MS = 2000
/** After this time, a program that doesn't report its state counts as having read its messages. */
export const LONGEST_UNREAD_MS = 60_000
/**
 * Control characters are removed from pastes. An escape character could end the
 * paste, and the rest would count as keys.
 */
const CONTROLS = /[\0-\x08\x0b-\x1f\x7f]/g

/**
 * Matches control sequences that move the cursor up or to a position. After these, the latest output may not
 * be at the bottom of the screen.
 */
const MOVES_UP = /\x1b\[[\d;]*[AFHf]/

export const NOT_READ = 'The program ended before it got your message.'

const settle = () => wait(SETTLING_MS, undefined, { ref: false })

type State = TerminalProgramStatus['state']

/** An agent that shows its own interface in a terminal. The terminal has the id of the agent's thread. */
export class InteractiveAgent {
  #terminal: Terminal | undefined
  #isWatched = () => false
  #usedAt = Date.now()
  #typing: Promise<unknown>
  #state: State | undefined
  #hasBegun = false
  #isClosed = false
  readonly #startedAt = Date.now()
  /**
   * The user's messages that the agent may not have read. It hasn't if it ends before Enter was pressed, or
   * before its first turn has begun.
   */
  #messages: { text: string; isEntered: boolean }[] = []
  #takesPastes = false
  #awaiting: ((state: State) => void)[] = []
  readonly #onState: (state: State) => void
  readonly #onQuestion: () => void
  readonly #onEntered: () => void
  readonly #asksWhy: string | undefined

  constructor(
    { signals, events, catalog, settings }: HostContext,
    {
      threadId,
      file,
      args,
      place,
      env,
      asksWhy,
    }: {
      threadId: string
      file: string
      args: string[]
      place: Promise<Place>
      env: Record<string, string>
      asksWhy?: string | undefined
    },
    {
      onExit,
      onRefused,
      onState,
      onQuestion,
      onEntered,
    }: {
      onExit(exitCode: number): void
      onRefused(error: Error): void
      onState(state: State): void
      onQuestion(): void
      onEntered(): void
    },
  ) {
    this.#onState = onState
    this.#onEntered = onEntered
    this.#onQuestion = () => {
      onQuestion()
      if (!this.#state) callUser('needs_approval')
    }
    this.#asksWhy = asksWhy
    let [markReady, markDrawn] = [() => {}, () => {}]
    let [isDrawn, asksForPastes] = [false, false]
    this.#typing = Promise.race([
      new Promise<void>((resolve) => (markReady = resolve)).then(settle),
      // Programs that don't enable bracketed paste count as ready a fixed time after their first output.
      // Don't count from their start: on a busy machine, it may take longer, and text that is typed too early
      // is lost.
      new Promise<void>((resolve) => (markDrawn = resolve)).then(() =>
        wait(LONGEST_START_MS, null, { ref: false }),
      ),
    ]).then(() => void (this.#takesPastes = true))
    let [readTo, carry] = [0, '']
    const readAttention = createAttentionReader()
    let calledAt = 0
    function callUser(outcome: ThreadNotice['outcome']) {
      const thread = readUnlessClosed(catalog, threadId)
      if (!thread || thread.archived || Date.now() - calledAt < QUIET_MS) return
      calledAt = Date.now()
      announceOutcome({ events, settings }, thread, outcome)
    }
    signals.runInTerminal({
      id: threadId,
      place,
      isWanted: () => !this.#isClosed,
      onRefused,
      command: {
        file,
        args,
        env: { ...userEnvironment(), ...env, COLORTERM: 'truecolor' },
        size: DEFAULT_TERMINAL_SIZE,
      },
      onStarted: (terminal, isWatched) => {
        this.#terminal = terminal
        this.#isWatched = isWatched
        terminal.epilogue = () => this.#giveBack()
      },
      onExit,
      onOutput: ({ output }) => {
        this.#usedAt = Date.now()
        asksForPastes ||= output.read(readTo - TAKES_PASTES.length).includes(TAKES_PASTES)
        const told = parseTerminalControlChunk(carry, output.read(readTo))
        ;[readTo, carry] = [output.end, told.carry]
        for (const { title, body } of told.notifications)
          events.publish({ type: 'thread-osc-notification', threadId, title, body })
        for (const event of told.marks) events.publish({ type: 'thread-osc-shell', threadId, event })
        const state = told.statuses.at(-1)?.state
        isDrawn ||= state !== undefined || /[^\s\0-\x1f\x7f]/.test(output.read(0).replace(SEQUENCES, ''))
        if (isDrawn) markDrawn()
        if (isDrawn && asksForPastes) markReady()
        const outcome = readAttention(told)
        // If the program reports its state, the thread's status changes, which already notifies the user. So
        // only notify the user here if it doesn't.
        if (state) this.noteState(state)
        else if (outcome) callUser(outcome)
      },
    })
  }

  /** Handles a state that the program has reported, through its terminal or a plugin. */
  noteState(state: State): void {
    this.#state = state
    this.#hasBegun ||= state !== 'blocked' && state !== 'clear'
    for (const tell of this.#awaiting.splice(0)) tell(state)
    this.#onState(state)
  }

  paste(text: string, { submit }: { submit: boolean }): void {
    if (text === '') return
    const mayJoin = submit && !this.#takesPastes && this.#messages.length > 0
    const message = { text, isEntered: false }
    if (submit) this.#messages = [...this.unreadMessages(), message]
    this.#typing = this.#typing.then(async () => {
      // If the program is asking a question, sending a message rejects the question, as in a chat. Before the
      // first turn, a rejection would end the program, so wait until the user has answered.
      if (submit && this.#state === 'blocked' && this.#hasBegun) await this.#refuse()
      await this.#whenNothingIsAsked()
      // A program that is still starting may have the previous message in its input field, so put a blank
      // line between the two.
      const gap = mayJoin && !COMMAND.test(text) ? '\n\n' : ''
      const typed = gap + text.replace(CONTROLS, '')
      if (!this.#terminal) return
      if (!submit) return paste(this.#terminal, typed)
      await enterText(this.#terminal, typed, this.#onQuestion)
      if (this.#terminal.hasExited) return
      message.isEntered = true
      this.#onEntered()
    })
  }

  /**
   * Rejects the open question. Some programs then ask for a reason, which is left empty by pressing Enter.
   * First wait for that field, because Enter would otherwise approve the question.
   */
  async #refuse(): Promise<void> {
    const shownTo = this.#terminal?.output.end
    this.interrupt()
    if (!this.#asksWhy) return
    for (let waited = 0; waited < LONGEST_START_MS; waited += SETTLING_MS) {
      await settle()
      if (this.#state !== 'blocked') return
      if (!this.#terminal?.output.read(shownTo ?? 0).includes(this.#asksWhy)) continue
      this.#terminal.write('\r')
      await settle()
      // Another sub-agent may have asked as well, so refuse its question, too.
      return this.#state === 'blocked' ? this.#refuse() : undefined
    }
  }

  /**
   * Waits until the program has no open question. Otherwise, it would take the message for the answer, and
   * Enter would approve a command or the folder's own settings.
   */
  async #whenNothingIsAsked(): Promise<void> {
    if (this.#state !== 'blocked') return
    const state = await this.#nextState()
    // After an answer, some programs restart before they can take a message. So also wait until the program
    // reports its next state.
    if (state === 'clear')
      await Promise.race([this.#nextState(), wait(LONGEST_START_MS, null, { ref: false })])
    await settle()
    await this.#whenNothingIsAsked()
  }

  #nextState = () => new Promise<State>((resolve) => this.#awaiting.push(resolve))

  /**
   * Messages that the program can't have read, for instance because it ended without a sign-in. No history
   * contains them.
   */
  get unread(): string {
    return this.unreadMessages()
      .map(({ text }) => text)
      .join('\n\n')
  }

  /** Like `unread`, as separate messages. */
  unreadMessages(): { text: string; isEntered: boolean }[] {
    const isSilent =
      this.#takesPastes && this.#state === undefined && Date.now() - this.#startedAt > LONGEST_UNREAD_MS
    return this.#messages.filter(({ isEntered }) => !isEntered || !(this.#hasBegun || isSilent))
  }

  #giveBack(): string {
    const { unread } = this
    if (!unread) return ''
    const text = unread.replace(CONTROLS, '').replaceAll('\n', '\r\n')
    // Print the messages that the program hasn't read below its last output. If the program has used the
    // whole screen, first move the cursor to the bottom. Otherwise, leave the output as it is, because it
    // often says why the program has ended.
    const isDrawn = MOVES_UP.test(this.#terminal?.output.read(0) ?? '')
    return `${isDrawn ? BELOW_ALL : ''}${HOST_NOTE_START}${NOT_READ}\r\n\r\n${text}\r\n`
  }

  hasPrinted(text: string): boolean {
    return this.#terminal?.output.read(0).includes(text) ?? false
  }

  /**
   * Returns the time at which the program last printed something, even just the echo of a key, or was last
   * visible in a window.
   */
  lookForUse(): number {
    if (this.#isWatched()) this.#usedAt = Date.now()
    return this.#usedAt
  }

  /**
   * Whether the program is running a command. While one runs in the background, some programs print nothing,
   * and only seem idle.
   */
  async runsCommand(): Promise<boolean> {
    return this.#terminal !== undefined && (await runsCommand(this.#terminal.pid))
  }

  /** Sends Escape, since Control+C ends most of these programs. */
  interrupt(): void {
    this.#terminal?.write('\x1b')
  }

  close(): void {
    this.#isClosed = true
    this.#terminal?.close()
  }
}

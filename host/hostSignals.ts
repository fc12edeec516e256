import type { ProjectLocation } from '../renderer/contracts/records/projects/location.ts'
import type { FileChange } from './git/watchCheckout.ts'
import type { Outcome } from './threads/turnOutcome.ts'
import type { AgentSetup } from './terminals/watchAgentSetup.ts'
import type { TerminalRun } from './terminals/terminals.ts'

/** The notices to which desktop windows can subscribe. */
export const WINDOW_NOTICES = [
  'onSharedSettingsChanged',
  'onGitStateChanged',
  'onPrWatchStatus',
  'onPrWatchMerged',
  'onUserNotification',
  'onRemoteAccessPairingChanged',
  'onRemoteThreadCommand',
  'onLanguageServerEvent',
  'onBrowserEvent',
] as const
export type WindowNotice = { name: (typeof WINDOW_NOTICES)[number]; value: unknown }

export type WrittenFile = { path: string; how: FileChange }

/** The contents of a file, or the id under which Git has stored them. Undefined if the file didn't exist. */
export type FileContents = Buffer | { stored: string } | undefined

/** `place` is the file's absolute path. */
export type EditedFile = { place: string; before: FileContents; after: FileContents }

export type EndedTurn = {
  threadId: string
  location: ProjectLocation
  outcome: Outcome
  /** Whether the work continues after this turn: the agent goes on by itself, or waits for an answer. */
  goesOn: boolean
}

export type HostSignals = {
  /**
   * Sent after an agent's turn, or after the host itself has written to the folder. Git status
   * and file trees may be outdated.
   */
  filesChanged(location: ProjectLocation): void
  onFilesChanged(listener: (location: ProjectLocation) => void): () => void
  /**
   * Sent when the user has written, moved or deleted files in one of our windows while an agent was working. A
   * moved file is listed twice: as gone from its old place, and directly after that as new in the other.
   */
  filesEdited(files: readonly EditedFile[]): void
  onFilesEdited(listener: (files: readonly EditedFile[]) => void): () => void
  /**
   * Sent when a file has changed on disk, in a folder that a window shows. Any program may have written it.
   */
  fileWritten(file: WrittenFile): void
  onFileWritten(listener: (file: WrittenFile) => void): () => void
  turnEnded(turn: EndedTurn): void
  /**
   * Calls the listener when an agent's turn has ended, but before the agent starts its next queued message.
   */
  onTurnEnded(listener: (turn: EndedTurn) => void): () => void
  /** Sent when an agent has moved its session to another folder during a turn. */
  turnMoved(turn: { threadId: string; location: ProjectLocation }): void
  onTurnMoved(listener: (turn: { threadId: string; location: ProjectLocation }) => void): () => void
  /** Sent when the user has seen a thread's result, its error, or a question that may still be open. */
  threadSeen(threadId: string): void
  onThreadSeen(listener: (threadId: string) => void): () => void
  /** Sent after a thread was deleted, so that modules can release what they keep for it. */
  threadRemoved(threadId: string): void
  onThreadRemoved(listener: (threadId: string) => void): () => void
  /** Sent after an attempt to sign in, install or update an agent in a terminal. */
  agentSetupEnded(setup: AgentSetup): void
  onAgentSetupEnded(listener: (setup: AgentSetup) => void): () => void
  /** Starts a program in a terminal. Throws if that fails. */
  runInTerminal(run: TerminalRun): void
  onRunInTerminal(listener: (run: TerminalRun) => void): () => void
  /**
   * Notifies this machine's desktop windows. Notices aren't stored, so windows that open later don't get
   * them.
   */
  notifyWindows(notice: WindowNotice): void
  onWindowNotice(listener: (notice: WindowNotice) => void): () => void
}

export function createHostSignals(): HostSignals {
  const files = createSignal<ProjectLocation>()
  const edited = createSignal<readonly EditedFile[]>()
  const written = createSignal<WrittenFile>()
  const turns = createSignal<EndedTurn>()
  const moves = createSignal<{ threadId: string; location: ProjectLocation }>()
  const seen = createSignal<string>()
  const threads = createSignal<string>()
  const setups = createSignal<AgentSetup>()
  const runs = createSignal<TerminalRun>()
  const windows = createSignal<WindowNotice>()
  return {
    filesChanged: files.send,
    onFilesChanged: files.listen,
    filesEdited: edited.send,
    onFilesEdited: edited.listen,
    fileWritten: written.send,
    onFileWritten: written.listen,
    turnEnded: turns.send,
    onTurnEnded: turns.listen,
    turnMoved: moves.send,
    onTurnMoved: moves.listen,
    threadSeen: seen.send,
    onThreadSeen: seen.listen,
    threadRemoved: threads.send,
    onThreadRemoved: threads.listen,
    agentSetupEnded: setups.send,
    onAgentSetupEnded: setups.listen,
    runInTerminal: runs.send,
    onRunInTerminal: runs.listen,
    notifyWindows: windows.send,
    onWindowNotice: windows.listen,
  }
}

function createSignal<T>() {
  const listeners = new Set<(value: T) => void>()
  return {
    send(value: T) {
      for (const listener of listeners) listener(value)
    },
    listen(listener: (value: T) => void) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}

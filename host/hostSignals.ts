import type { ProjectLocation } from '../renderer/contracts/records/projects/location.ts'
import type { FileChange } from './git/watchCheckout.ts'
import type { Outcome } from './threads/turnOutcome.ts'
import type { AgentSetup } from './terminals/watchAgentSetup.ts'
import type { TerminalRun } from './terminals/terminals.ts'

/** The subscriptions of a desktop window that the host feeds. */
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

/** By whole path. Without contents there was, or is, no such file. */
export type EditedFile = { place: string; before: Buffer | undefined; after: Buffer | undefined }

export type EndedTurn = {
  threadId: string
  location: ProjectLocation
  outcome: Outcome
  /** The agent works on by itself, or waits for an answer. */
  goesOn: boolean
}

export type HostSignals = {
  /** An agent's turn on this folder ended, or the host itself wrote there: git state and trees may differ now. */
  filesChanged(location: ProjectLocation): void
  onFilesChanged(listener: (location: ProjectLocation) => void): () => void
  /** The user has written, moved or deleted a file in a window of ours. */
  fileEdited(file: EditedFile): void
  onFileEdited(listener: (file: EditedFile) => void): () => void
  /** The disk tells of one file in a folder that a window looks at, whoever has written it. */
  fileWritten(file: WrittenFile): void
  onFileWritten(listener: (file: WrittenFile) => void): () => void
  turnEnded(turn: EndedTurn): void
  /** Called before the agent begins with what waits for it. */
  onTurnEnded(listener: (turn: EndedTurn) => void): () => void
  /** An agent has taken its session to another folder, in the middle of a turn. */
  turnMoved(turn: { threadId: string; location: ProjectLocation }): void
  onTurnMoved(listener: (turn: { threadId: string; location: ProjectLocation }) => void): () => void
  /** Somebody has read what the thread has come to: its end, a failure, or a question that may still be open. */
  threadSeen(threadId: string): void
  onThreadSeen(listener: (threadId: string) => void): () => void
  /** The thread's row is gone: whoever keeps something for it lets go. */
  threadRemoved(threadId: string): void
  onThreadRemoved(listener: (threadId: string) => void): () => void
  /** An agent was signed in, installed or updated in a terminal, or somebody tried. */
  agentSetupEnded(setup: AgentSetup): void
  onAgentSetupEnded(listener: (setup: AgentSetup) => void): () => void
  /** Starts a program in a terminal. Fails when it can't be started. */
  runInTerminal(run: TerminalRun): void
  onRunInTerminal(listener: (run: TerminalRun) => void): () => void
  /** For this machine's desktop windows, where there are any. It is not numbered and not kept. */
  tellWindows(notice: WindowNotice): void
  onWindowNotice(listener: (notice: WindowNotice) => void): () => void
}

export function createHostSignals(): HostSignals {
  const files = createSignal<ProjectLocation>()
  const edited = createSignal<EditedFile>()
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
    fileEdited: edited.send,
    onFileEdited: edited.listen,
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
    tellWindows: windows.send,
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

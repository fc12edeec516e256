/*
 * Moves one thread between two hosts, with this client as the relay: the source exports a package,
 * the client copies it piece by piece, and the destination commits it as a new thread. Both
 * connections are checked before each step that the move depends on, so a replaced connection ends
 * it. Once the commit is confirmed, the rest no longer fails the move: it decides whether to
 * archive the source, carries over unsent text and sends a prompt to the new thread. A shared set
 * of thread ids keeps one thread from being moved twice at once.
 */
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { Thread } from '../../contracts/records/threads/thread.ts'
import type { ThreadConfig } from '../../contracts/records/threads/threadConfig.ts'
import type {
  ThreadTransferAnswerTo,
  ThreadTransferStep,
} from '../../contracts/records/threads/threadTransfer.ts'
import { THREAD_TRANSFER_READ_LENGTH } from '../../contracts/wire/limits.ts'
import { translateErrorMessage } from '../../frame/text/describeError.ts'
import { t } from '../../frame/text/t.ts'
import type { HostAdapter } from '../../remote/adapters/types.ts'
import type { RemoteHostClient } from '../../runtime/client/remoteHostClient.ts'
import { useAppStore } from '../../state/app/store.ts'
import { type DraftContent, emptyDraft, mergeDraftContent } from '../../state/drafts/draftContent.ts'
import { withAttachmentSources } from '../../state/drafts/draftAttachments.ts'
import { archiveThreadAtOnce } from '../actions/catalog/threadCommands.ts'
import { sendPromptToThread } from '../actions/input/sendPromptToThread.ts'
import { navigateToThread } from '../actions/navigation/navigateToThread.ts'
import { isOutcomeUncertainError } from '../actions/outcomes/isOutcomeUncertainError.ts'
import { transferAdapters } from './previewThreadTransfer.ts'
import { callTransferHost } from './transferHosts.ts'
import type { TransferTarget } from './transferTargets.ts'

/**
 * After the interrupt, the agent gets 30 seconds to stop, with a pause of half a second between
 * checks.
 */
const STOP_PATIENCE_MS = 30_000
const STOP_POLL_MS = 500

/**
 * Both numbers count bytes of the unpacked pieces, so `transferred` equals `total` after the last
 * one.
 */
export type TransferProgress =
  | { phase: 'stopping' | 'packaging' | 'restoring' | 'finishing' }
  | { phase: 'transferring'; transferred: number; total: number }

/** Chosen by the host that requested the move, so that it can recognize the moved thread. */
export type TransferIds = { transferId: string; targetThreadId: string; sourceHostId: string }

export type TransferRequest = {
  thread: Thread
  target: TransferTarget
  /** The destination host's own id of the project. */
  projectId: string
  /**
   * Without these, random ids are used and the destination's answer isn't compared with them.
   */
  transferIds?: TransferIds
  /** Interrupts a working agent, which then continues at the destination. */
  stopFirst?: boolean
  agent?: { kind: string; config: ThreadConfig } | undefined
  /**
   * Blank text counts as no prompt.
   */
  continuePrompt?: string | undefined
  /** If true, the source thread isn't archived, and the window doesn't open the moved thread. */
  withoutNavigation?: boolean
  onProgress?: (progress: TransferProgress) => void
}

const running = new Set<string>()

/**
 * Moves a thread to another host. The source packs the thread, this client transfers the package, and the
 * destination creates a new thread from it. The source thread is never deleted, so a failure loses nothing.
 */
export async function runThreadTransfer(request: TransferRequest) {
  const { id } = request.thread
  // No `await` stands between this check and `add`, so two calls for the same thread can't both
  // pass.
  if (running.has(id)) throw new Error(t('thread.transferLimit'))
  running.add(id)
  try {
    // The `await` matters: without it, `finally` would free the id while the move is still going
    // on.
    return await transfer(request)
  } finally {
    running.delete(id)
  }
}

async function transfer(request: TransferRequest) {
  const { thread, target, transferIds, onProgress } = request
  const { source, destination } = transferAdapters(thread, target)
  // Names both hosts for every call, so that a call to one also fails if the other's connection
  // was replaced.
  const call = <Result>(host: HostAdapter, work: (client: RemoteHostClient) => Promise<Result>) =>
    callTransferHost(host, [source, destination], work)
  const describe = () =>
    call(source, (client) => client.threadTransfer({ kind: 'describe', threadId: source.hostId }))
  const isBusy = async () => (await describe()).source.blocker === 'busy'

  // True only if the agent was working and has stopped. It selects the error text below and the
  // default prompt. An error from `stopAgent` itself lies outside the `try` and reaches the caller
  // unchanged.
  const wasStopped = request.stopFirst === true && (await stopAgent({ source, call, isBusy, onProgress }))
  let committed: ThreadTransferAnswerTo<Commit>
  let newestItemId: unknown
  try {
    ;({ committed, newestItemId } = await carryOver({ request, source, destination, call }))
    if (
      transferIds &&
      (committed.thread.id !== transferIds.targetThreadId || committed.thread.projectId !== request.projectId)
    ) {
      throw new Error('The destination confirmed a different thread or project.')
    }
  } catch (cause) {
    // If an agent was stopped, the user must learn that it no longer works, even though the move
    // failed.
    if (!wasStopped) throw cause
    const reason = translateErrorMessage(cause)
    throw new Error(t("The agent was stopped, but the thread couldn't be moved: {reason}", { reason }), {
      cause,
    })
  }

  onProgress?.({ phase: 'finishing' })
  // Archive the source thread only if nothing has changed there since it was packed. The user may have
  // continued it on another device.
  const isLeft =
    !request.withoutNavigation &&
    (await describe().then(
      ({ source: now }) => now.blocker !== 'busy' && now.newestItemId === newestItemId,
      () => false,
    ))
  // A failed check counts as a change, so in doubt the source thread stays where it is.
  if (isLeft) archiveThreadAtOnce(thread.id, { unlessAtWork: true })
  const typed = request.continuePrompt?.trim()
  // Typed text wins. For example, '  ' is trimmed to '', so a stopped agent gets the default
  // prompt, and an idle one gets none.
  const prompt = typed || (wasStopped ? t('Continue where you left off.') : '')
  const outcome = {
    targetLabel: target.label,
    branch: committed.branch ?? undefined,
    branchRenamed: committed.branchRenamed ?? false,
  }
  // The thread exists at the destination, but its connection was replaced, so it is neither opened
  // nor sent a prompt here. The caller gets the thread as the host described it.
  if (!destination.isCurrent()) {
    // Only typed text is worth keeping as a draft. The default prompt is not the user's.
    if (typed) keepPrompt(destination.projectThreadRow(committed.thread.id).threadId, typed)
    return { ...outcome, thread: committed.thread, continueFailed: prompt !== '' }
  }
  const moved = destination.adoptThreadRow(committed.thread)
  // Must come before `keepPrompt`, which merges the prompt with the draft that it finds on the
  // moved thread. If the source thread isn't left, its draft stays there.
  if (isLeft) moveUnsentText(thread, moved)
  if (!request.withoutNavigation) navigateToThread(moved.id, { reopenRuntime: false })
  let continueFailed = false
  if (prompt) {
    const { kind } = await sendPromptToThread(moved.id, prompt)
    // Any outcome but 'accepted' is reported as a failure, yet only a refused prompt becomes a
    // draft.
    continueFailed = kind !== 'accepted'
    if (typed && kind === 'refused') keepPrompt(moved.id, typed)
  } else if (!request.withoutNavigation) useAppStore.getState().requestComposerFocus(moved.id)
  return { ...outcome, thread: moved, continueFailed }
}

/** Saves the prompt as a draft, because the dialog in which it was written closes after the move. */
function keepPrompt(threadId: string, content: string): void {
  const { threadDraftContents, saveThreadDraftContent } = useAppStore.getState()
  const prompt: DraftContent = { segments: [{ kind: 'text', content }], attachments: [] }
  // The prompt is merged with an existing draft instead of replacing it.
  saveThreadDraftContent(threadId, mergeDraftContent(prompt, threadDraftContents[threadId] ?? emptyDraft))
}

function moveUnsentText(from: Thread, to: Thread): void {
  const { threadDraftContents, saveThreadDraftContent, clearThreadDraftContent } = useAppStore.getState()
  const content = threadDraftContents[from.id]
  if (!content) return
  saveThreadDraftContent(to.id, withAttachmentSources(content, from))
  // Cleared only after the copy is saved, so the text is at no point missing from both threads.
  clearThreadDraftContent(from.id)
}

type Call = <Result>(
  host: HostAdapter,
  work: (client: RemoteHostClient) => Promise<Result>,
) => Promise<Result>
type Commit = Extract<ThreadTransferStep, { kind: 'commit' }>

type Stop = Pick<TransferRequest, 'onProgress'> & {
  source: HostAdapter
  call: Call
  isBusy: () => Promise<boolean>
}

/** Stops the thread's agent before the move. Returns false if the agent wasn't working. */
async function stopAgent({ source, call, isBusy, onProgress }: Stop): Promise<boolean> {
  onProgress?.({ phase: 'stopping' })
  if (!(await isBusy())) return false
  await call(source, (client) => client.interruptThread({ threadId: source.hostId }))
  const end = Date.now() + STOP_PATIENCE_MS
  // The deadline is tested after the busy check, so an agent that stops during the last pause
  // still counts as stopped.
  while (await isBusy()) {
    if (Date.now() >= end) throw new Error(t("The agent didn't stop in time, so the thread wasn't moved."))
    await new Promise((resolve) => setTimeout(resolve, STOP_POLL_MS))
  }
  return true
}

type Carriage = { request: TransferRequest; source: HostAdapter; destination: HostAdapter; call: Call }

async function carryOver({ request, source, destination, call }: Carriage) {
  const { target, projectId, transferIds, agent, onProgress } = request
  // The same id names this move in every later step on both hosts.
  const transferId = transferIds?.transferId ?? crypto.randomUUID()
  const plan = { kind: 'plan' as const, projectId, repoIdentities: [] }
  const { haves } = await call(destination, (client) => client.threadTransfer(plan))
  onProgress?.({ phase: 'packaging' })
  // `haves` comes from the destination's plan, so the source can take into account what is already
  // there.
  const { byteLength, sha256, summary } = await call(source, (client) =>
    client.threadTransfer({ kind: 'export', transferId, threadId: source.hostId, haves }),
  )
  // Set if the destination may already have created the thread. The move must not be aborted then, because
  // the new thread has to stay.
  let isCommitUncertain = false
  try {
    // Checked before the first byte is copied. The error still passes through `catch` and
    // `finally`, so both hosts are told.
    if (isUnrelated(summary, haves)) {
      throw new Error(
        t('The repository on {label} shares no history with this one.', { label: target.label }),
      )
    }
    await copyPackage({ transferId, byteLength, sha256 }, { source, destination, call, onProgress })
    onProgress?.({ phase: 'restoring' })
    // Built once, outside `send`, so that a repeated commit carries the same thread id and can't
    // ask for a second thread under another id.
    const commit: Commit = {
      kind: 'commit',
      transferId,
      threadId: transferIds?.targetThreadId ?? crypto.randomUUID(),
      projectId,
      byteLength,
      sha256,
      ...(agent && { agent }),
    }
    const send = () => call(destination, (client) => client.threadTransfer(commit))
    const committed = await send().catch((error: unknown) => {
      if (!isOutcomeUncertainError(error)) throw error
      // Set before the repeat and not reset, so that no abort follows even if the repeat fails
      // with a definite error.
      isCommitUncertain = true
      return send()
    })
    return { committed, newestItemId: summary?.newestItemId }
  } catch (error) {
    if (!isCommitUncertain) tellEnd(destination, { kind: 'abort', transferId })
    throw error
  } finally {
    tellEnd(source, { kind: 'release', transferId })
  }
}

function tellEnd(host: HostAdapter, step: Extract<ThreadTransferStep, { kind: 'abort' | 'release' }>): void {
  // Not awaited, and errors are ignored, so this can't change the result of the move. It checks
  // only its own host, because the source should still be released if the destination's connection
  // is gone, and the other way round.
  if (host.isCurrent()) ignoreFailure(host.withClient((client) => client.threadTransfer(step)))
}

function isUnrelated(summary: Record<string, unknown> | undefined, haves: unknown): boolean {
  const git = summary?.git as { basisCount?: unknown } | undefined
  // With three `haves` and a `basisCount` of 0, the histories are unrelated. With no `haves` there
  // is nothing to compare, and without `git` data the count is undefined, so both give false.
  return git?.basisCount === 0 && Array.isArray(haves) && haves.length > 0
}

type Package = { transferId: string; byteLength: number; sha256: string }

async function copyPackage(
  { transferId, byteLength: total, sha256 }: Package,
  { source, destination, call, onProgress }: Omit<Carriage, 'request'> & Pick<TransferRequest, 'onProgress'>,
): Promise<void> {
  const damaged = () => new Error(t('Part of the thread was damaged on the way. Try again.'))
  // Advances by the bytes that arrived, not by those requested. If 250 bytes come in pieces of at
  // most 100, the offsets are 0, 100 and 200, and the last piece has 50. An empty package skips
  // the loop.
  for (let offset = 0; offset < total;) {
    const wanted = { kind: 'read', transferId, offset, length: THREAD_TRANSFER_READ_LENGTH } as const
    const piece = await call(source, (client) => client.threadTransfer(wanted))
    // `atob` returns one character per byte, so each character code is the byte's value.
    const data = Uint8Array.from(atob(piece.data), (character) => character.charCodeAt(0))
    const next = offset + data.length
    // An empty piece must be refused, because `offset` would stay the same and the loop would not
    // end.
    if (piece.offset !== offset || data.length === 0 || next > total) throw damaged()
    const upload = { transferId, offset, total, sha256, data }
    const received = await call(destination, (client) => client.uploadThreadTransferChunk(upload))
    // The destination answers with the offset it has reached, which must match before the next
    // piece is read.
    if (received !== next) throw damaged()
    offset = next
    onProgress?.({ phase: 'transferring', transferred: offset, total })
  }
}

/*
 * Turns calls about threads, terminals and shells into requests to the host. Calls that need an
 * answer go through the inherited `ask` with a schema for it, and the others through `tell`, which
 * yields nothing. Starts, messages, commands and reverts can carry an id in the command header, so
 * it has to be settled before the first attempt and stay the same in later ones. `startNewThread`
 * builds a `start` command and hands it to `sendThreadCommand`, whereas `startThread` has a route
 * of its own.
 */
import * as z from 'zod'
import { lazy, nonEmpty, text } from '../../contracts/kit.ts'
import type { ProcedurePayload, ProcedureResult } from '../../contracts/procedures/catalogue.ts'
import { threadProcedures } from '../../contracts/procedures/groups/threads.ts'
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import {
  isCatalogThreadCommand,
  type ThreadCommand,
  type ThreadCommandOf,
} from '../../contracts/records/threads/threadCommand.ts'
import {
  ThreadInputSchema,
  type SteerInput,
  type ThreadInput,
  type ThreadStart,
} from '../../contracts/records/threads/threadInput.ts'
import { DEFAULT_TERMINAL_SIZE, HEADERS } from '../../contracts/wire/names.ts'
import { apiPath, definedOnly } from './apiPath.ts'
import { HostCatalog } from './catalog.ts'
import { TIME_LIMITS } from './timeLimits.ts'

/** A repeated operation has to use the same id, so that the host returns its earlier answer. */
export type CommandOptions = { commandId?: string }

/**
 * Members outside `Keys` stay as required or optional as they were in `T`.
 */
type OptionalMembers<T, Keys extends keyof T> = Omit<T, Keys> & Partial<Pick<T, Keys>>

/**
 * If `threadId` is missing, it stays missing in the request, and the caller learns the thread's id
 * from the host's answer. A missing `initialSize` is replaced by the default size.
 */
export type StartThreadRequest = OptionalMembers<ThreadStart, 'threadId' | 'initialSize'> & {
  /** Starts the agent without sending it anything. */
  ensureRunning?: boolean
}
/**
 * `startNewThread` adds the `kind` itself. Here a missing `threadId` is generated by the client,
 * not left to the host.
 */
export type StartNewThreadRequest = OptionalMembers<Omit<ThreadCommandOf<'start'>, 'kind'>, 'threadId'>

const StartedThreadSchema = lazy(() => z.looseObject({ threadId: nonEmpty }))
/**
 * `program` may be null but not absent, since `nullable` doesn't accept undefined.
 */
const TerminalProgramSchema = lazy(() => z.object({ program: text.nullable() }))

/** Starts threads, sends them messages and controls running ones. */
export class HostThreads extends HostCatalog {
  /**
   * The default id is computed per call. With the message item `m1`, it is `thread-start-item:m1`
   * on every repetition. Without an item it is random, so a caller who wants to repeat such a
   * start has to pass its own `commandId`.
   */
  async startThread(
    request: StartThreadRequest,
    { commandId = startCommandId(request.userMessageItemId) }: CommandOptions = {},
  ): Promise<{ threadId: string }> {
    // Built once, outside `send`, so that repeated attempts share the command id and the body.
    // `ensureRunning: false` becomes undefined and so counts as not given.
    const start = {
      method: 'POST',
      path: '/api/threads/start',
      body: definedOnly({
        threadId: request.threadId,
        projectLocation: request.projectLocation,
        agentKind: request.agentKind,
        agentInstanceId: request.agentInstanceId,
        config: request.config,
        keepsPermissions: request.keepsPermissions,
        prompt: request.prompt,
        segments: unlessEmpty(request.segments),
        initialSize: request.initialSize ?? DEFAULT_TERMINAL_SIZE,
        sessionRef: request.sessionRef,
        presentationMode: request.presentationMode,
        userMessageItemId: request.userMessageItemId,
        previousTurnModel: request.previousTurnModel,
        modelSwitchItemId: request.modelSwitchItemId,
        questionAnswer: request.questionAnswer,
        providerSwitch: request.providerSwitch,
        clientContext: request.clientContext,
        ensureRunning: request.ensureRunning || undefined,
      }),
      headers: { [HEADERS.commandId]: commandId },
      mutation: true,
      outlivesPage: true,
      timeoutMs: TIME_LIMITS.threadStart,
      record: StartedThreadSchema,
      label: 'thread',
    } as const
    const send = () => this.ask(start)
    // A start without a message item gets a single `ask` from here, even if the caller passed a
    // `commandId`.
    return request.userMessageItemId ? this.withMessageRetries(send) : send()
  }

  async sendThreadInput(request: ThreadInput): Promise<void> {
    // Invalid input rejects the promise before anything is sent. The item id is taken out because
    // it is needed twice, in the body and as the command id, while the thread id goes into the
    // path.
    const { threadId, userMessageItemId, ...input } = ThreadInputSchema.parse(request)
    // Without an item id, the random id is drawn here, before the retries begin. Drawing it inside
    // the callback below would make each attempt look like a new message. A second call to this
    // method does count as a new one.
    const message = {
      path: apiPath`/api/threads/${threadId}/send`,
      body: definedOnly({ ...input, userMessageItemId }),
      headers: { [HEADERS.commandId]: userMessageItemId ?? crypto.randomUUID() },
      mutation: true,
      outlivesPage: true,
    }
    await this.withMessageRetries(() => this.tell(message))
  }

  async sendThreadCommand(command: ThreadCommand, options: CommandOptions = {}): Promise<void> {
    // `kind` stays in the body, where it tells the host which command this is.
    const { threadId, ...body } = command
    // Runs before anything is sent. An empty `commandId` counts as missing.
    if (isCatalogThreadCommand(command) && !options.commandId) {
      throw new Error(
        'Catalog thread commands require an explicit per-operation commandId so a retry is replayed instead of re-applied.',
      )
    }
    // The caller's id wins. A start without one gets an id from its thread, such as
    // `thread-start:t1`, so starting the same thread again repeats the same operation. Other kinds
    // get no id, and the header is then left out.
    const commandId = options.commandId ?? (command.kind === 'start' ? `thread-start:${threadId}` : undefined)
    await this.tell({
      path: apiPath`/api/threads/${threadId}/command`,
      body,
      ...(commandId && { headers: { [HEADERS.commandId]: commandId } }),
      mutation: true,
      outlivesPage: true,
      timeoutMs: commandTimeLimits[command.kind],
    })
  }

  /** Creates the thread's record and starts the thread with a single command. */
  async startNewThread(
    request: StartNewThreadRequest,
    options: CommandOptions = {},
  ): Promise<{ threadId: string }> {
    if (options.commandId && !request.threadId) {
      throw new Error(
        'startNewThread cannot retain one launch operation by commandId without an explicit threadId; a random per-call thread id would address a different thread on retry.',
      )
    }
    // A caller that passes `threadId` can repeat the call without a `commandId`, since
    // `sendThreadCommand` derives the same id from the thread. With a generated id, each call
    // creates another thread.
    const threadId = request.threadId ?? crypto.randomUUID()
    // `as const` keeps `kind` a literal type, which the union of commands needs. Unlike in
    // `startThread`, no default is filled in for `initialSize`.
    const command = definedOnly({
      kind: 'start' as const,
      threadId,
      projectId: request.projectId,
      agentKind: request.agentKind,
      agentInstanceId: request.agentInstanceId,
      config: request.config,
      prompt: request.prompt,
      segments: unlessEmpty(request.segments),
      presentationMode: request.presentationMode,
      userMessageItemId: request.userMessageItemId,
      worktreePath: request.worktreePath,
      worktreeBranch: request.worktreeBranch,
      isNewWorktree: request.isNewWorktree || undefined,
      title: request.title,
      groupId: request.groupId,
      groupName: request.groupName,
      parentThreadId: request.parentThreadId,
      prNumber: request.prNumber,
      workspaceId: request.workspaceId,
      initialSize: request.initialSize,
      clientContext: request.clientContext,
    })
    await this.sendThreadCommand(command, options)
    // This is the id chosen above, as `tell` returns no answer. If the command fails, the caller
    // never learns a generated id.
    return { threadId }
  }

  interruptThread({ threadId, turnId }: ProcedurePayload<'interruptThread'>): Promise<void> {
    return this.tell({ path: apiPath`/api/threads/${threadId}/interrupt`, body: definedOnly({ turnId }) })
  }

  async controlThreadGoal(request: ProcedurePayload<'controlThreadGoal'>): Promise<void> {
    // As the method is async, an invalid payload rejects the promise instead of throwing at the
    // call.
    const { threadId, ...body } = threadProcedures.controlThreadGoal.payloadSchema.parse(request)
    await this.tell({ path: apiPath`/api/threads/${threadId}/goal`, body })
  }

  closeThread({ threadId, ...terms }: ProcedurePayload<'closeThread'>): Promise<void> {
    return this.tell({ path: apiPath`/api/threads/${threadId}/close`, body: definedOnly(terms) })
  }

  truncateThreadRuntimeAfter({ threadId, itemId }: { threadId: string; itemId: string }): Promise<void> {
    return this.tell({ path: apiPath`/api/threads/${threadId}/runtime/truncate`, body: { itemId } })
  }

  /**
   * Reverts the files and the conversation to a message. After an `ambiguous` result, the host's state has to
   * be read to find out how far the revert got.
   */
  async checkpointRevert(
    request: ProcedurePayload<'revertCheckpoint'>,
  ): Promise<ProcedureResult<'revertCheckpoint'>> {
    // `z.never()` accepts no value, so a procedure without a result schema would fail on its
    // answer and not pass it on unchecked.
    const { payloadSchema, resultSchema = z.never() } = threadProcedures.revertCheckpoint
    const { threadId, ...body } = payloadSchema.parse(request)
    // The command id comes from the caller's key: `k1` gives `checkpoint-revert:k1`. Repeating a
    // revert therefore needs the same `operationKey`, and a new revert needs a new one.
    return this.ask({
      method: 'POST',
      path: apiPath`/api/threads/${threadId}/checkpoint-revert`,
      body: definedOnly(body),
      headers: { [HEADERS.commandId]: `checkpoint-revert:${body.operationKey}` },
      mutation: true,
      record: resultSchema,
      label: 'checkpoint revert',
    })
  }

  /**
   * No command id is sent here. The message item id in the body takes that role, so the request is
   * marked as deduplicated only if the caller supplied one.
   */
  setPendingSteer({ threadId, ...input }: SteerInput): Promise<void> {
    return this.tell({
      path: apiPath`/api/threads/${threadId}/steer/set`,
      body: definedOnly(input),
      mutation: true,
      isMessage: true,
      outlivesPage: true,
      isDeduplicated: input.userMessageItemId !== undefined,
    })
  }

  clearPendingSteer({ threadId, id }: ProcedurePayload<'clearPendingSteer'>): Promise<void> {
    return this.tell({ path: apiPath`/api/threads/${threadId}/steer/clear`, body: definedOnly({ id }) })
  }

  resolveRequest({ threadId, ...body }: ProcedurePayload<'resolveThreadServerRequest'>): Promise<void> {
    return this.tell({ path: apiPath`/api/threads/${threadId}/requests/resolve`, body })
  }

  /* A terminal is identified by its thread or, for a separate shell, by the id of the shell. */

  writeTerminal({ threadId, data }: ProcedurePayload<'writeTerminal'>): Promise<void> {
    return this.tell({ path: apiPath`/api/threads/${threadId}/terminal/write`, body: { data } })
  }

  resizeTerminal({ threadId, ...size }: ProcedurePayload<'resizeTerminal'>): Promise<void> {
    return this.tell({ path: apiPath`/api/threads/${threadId}/terminal/resize`, body: size })
  }

  async terminalProgram({ threadId }: ProcedurePayload<'readTerminalProgram'>): Promise<string | null> {
    const path = apiPath`/api/threads/${threadId}/terminal/program`
    return (await this.ask({ path, record: TerminalProgramSchema, label: 'terminal' })).program
  }

  /**
   * The path names no thread, so the whole request, including its ids, goes into the body.
   */
  startShell(request: ProcedurePayload<'startShell'>): Promise<void> {
    return this.tell({ path: '/api/terminal/start', body: request })
  }

  closeShell({ threadId }: { threadId: string }): Promise<void> {
    return this.tell({ path: apiPath`/api/threads/${threadId}/terminal/close`, body: {} })
  }
}

/** Derives the id from the message that starts the turn, so that a repeated start has the same id. */
export function startCommandId(userMessageItemId: string | undefined): string {
  // An empty item id also leads to a random id. The prefix differs from the `thread-start:` of
  // `sendThreadCommand`, so ids of the two kinds of start can't collide.
  return userMessageItemId ? `thread-start-item:${userMessageItemId}` : crypto.randomUUID()
}

/**
 * A kind that isn't listed yields undefined, which leaves the client's default in force. A start
 * gets 180,000 ms, and the two removals get 600,000 ms.
 */
const commandTimeLimits: Partial<Record<ThreadCommand['kind'], number>> = {
  start: TIME_LIMITS.threadStart,
  // These commands can take long: they stop the agents, run the project's cleanup script, and may delete
  // worktrees with a million files.
  'delete-worktree-group': TIME_LIMITS.long,
  'remove-threads': TIME_LIMITS.long,
}

/**
 * Makes an empty list equal to a missing one, so that the host isn't sent `segments: []`.
 */
function unlessEmpty(segments: PromptSegment[] | undefined): PromptSegment[] | undefined {
  return segments?.length ? segments : undefined
}

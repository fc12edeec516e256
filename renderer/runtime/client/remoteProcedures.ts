import {
  procedureDescriptor,
  type CallableName,
  type ProcedureArgs,
  type ProcedurePayload,
  type ProcedureResult,
} from '../../contracts/procedures/catalogue.ts'
import { VOID_RESULT } from '../../contracts/procedures/define.ts'
import { resultEnvelopeSchema, VoidResultEnvelopeSchema } from '../../contracts/procedures/envelopes.ts'
import {
  isAgentMaintenanceProcedure,
  isFollowUpQueueProcedure,
  isRemoteRoutedProcedure,
  RemoteOwnerRouteTable,
  type RoutedProcedureName,
} from '../../contracts/procedures/routes.ts'
import type { ThreadInput } from '../../contracts/records/threads/threadInput.ts'
import { HEADERS } from '../../contracts/wire/names.ts'
import { t } from '../../frame/text/t.ts'
import { describeOlderHost, isProcedureRefused, isProcedureUnknown, RemoteRequestError } from './errors.ts'
import { readAnswer } from './readAnswer.ts'
import { HostThreads, startCommandId } from './threads.ts'
import { TIME_LIMITS } from './timeLimits.ts'

/**
 * The payloads of known procedures are typed. Names that are only known at run time accept and return any
 * value.
 */
type PayloadOf<Name> = Name extends CallableName ? ProcedurePayload<Name> | ProcedureArgs<Name>[0] : unknown
type ResultOf<Name> = Name extends CallableName ? ProcedureResult<Name> : unknown

/**
 * These procedures send messages. They count as changes: if a lost answer were treated as a refusal, the user
 * would send the message again.
 */
const messages: ReadonlySet<string> = new Set(['startThread', 'queueThreadFollowUp'])

/**
 * This procedure records the project's files before a message, so that the agent's changes can be reverted.
 * If the connection is lost, it is retried for as long as the message itself.
 */
const GOES_WITH_MESSAGE = 'createFileCheckpoint'

/** These procedures get more time, because they may have to download or delete large files. */
const checkouts: ReadonlySet<string> = new Set(['gitAddWorktree', 'gitRemoveWorktree', 'gitSwitchBranch'])

/** Calls procedures on a host by their name. */
export class HostProcedureCalls extends HostThreads {
  async callRemoteProcedure<Name extends string>(
    name: Name,
    payload: PayloadOf<Name>,
  ): Promise<ResultOf<Name>> {
    if (!isRemoteRoutedProcedure(name)) {
      throw new RemoteRequestError(
        `Procedure "${name}" is not available to remote clients.`,
        403,
        'git_procedure_not_allowed',
      )
    }
    try {
      return (await this.#call(name, payload)) as ResultOf<Name>
    } catch (error) {
      if (isFollowUpQueueProcedure(name) && isProcedureUnknown(error)) throw noFollowUpQueue(error)
      throw isProcedureRefused(error) ? olderHost(error) : error
    }
  }

  async #call(name: RoutedProcedureName, payload: unknown): Promise<unknown> {
    const resultSchema = procedureDescriptor(name)?.resultSchema
    // The answer can't be validated without a schema. Check this before the call, or the host would carry out
    // a command that is then reported as failed.
    if (!resultSchema) {
      throw new RemoteRequestError(
        `Procedure "${name}" is missing an authoritative result schema.`,
        500,
        'git_procedure_result_schema_missing',
      )
    }
    const request = {
      method: 'POST',
      path: '/api/git/call',
      body: { procedure: name, payload },
      mutation: messages.has(name) || RemoteOwnerRouteTable[name].mutation === true,
      readsOnly: onlyReads(name),
      isMessage: messages.has(name),
      outlivesPage: messages.has(name),
      isDeduplicated: messages.has(name) && (payload as ThreadInput).userMessageItemId !== undefined,
      timeoutMs: timeLimitOf(name),
      ...(name === 'startThread' && { headers: { [HEADERS.commandId]: commandIdOf(payload) } }),
      label: `procedure ${name}`,
    } as const
    const { path, label, ...options } = request
    const isPlain = isStart(name) || (onlyReads(name) && timeLimitOf(name) === undefined)
    const send = () =>
      this.untilTrusted(() =>
        isPlain ? this.requestJson(path, options) : this.sendAndResolveOutcome(path, options),
      )
    const waits = name === 'startThread' || name === GOES_WITH_MESSAGE
    const answered = waits ? this.withMessageRetries(send) : send()
    if (name === GOES_WITH_MESSAGE) this.filesNoted = answered.catch(() => undefined)
    const answer = await answered
    if (resultSchema === VOID_RESULT) {
      readAnswer(VoidResultEnvelopeSchema, answer, label, options.mutation)
      return undefined
    }
    return readAnswer(resultEnvelopeSchema(resultSchema), answer, label, options.mutation).result
  }
}

/**
 * Whether the procedure starts a thread's agent. Such a request can safely be repeated: the host recognizes a
 * repeated `startThread` by its id, and ignores `ensureThreadRunning` while the agent is running.
 */
const isStart = (name: RoutedProcedureName) => name === 'startThread' || name === 'ensureThreadRunning'

/**
 * Whether the procedure changes nothing. The host then doesn't have to remember its answer, which can be a
 * whole file. Some reads require the permission for changes, so also check the name.
 */
const onlyReads = (name: RoutedProcedureName) =>
  RemoteOwnerRouteTable[name].scope === 'session:read' || /^(gh)?(read|list|browse)/i.test(name)

function timeLimitOf(name: RoutedProcedureName): number | undefined {
  if (isStart(name)) return TIME_LIMITS.threadStart
  if (name === 'cloneRepo') return TIME_LIMITS.clone
  if (checkouts.has(name)) return TIME_LIMITS.worktree
  if (isAgentMaintenanceProcedure(name)) return TIME_LIMITS.agentMaintenance
  return RemoteOwnerRouteTable[name].timeout === 'long' ? TIME_LIMITS.long : undefined
}

function commandIdOf(startPayload: unknown): string {
  const { userMessageItemId } = startPayload as { userMessageItemId?: string }
  return startCommandId(userMessageItemId)
}

/**
 * Tells the user that the host is too old. Keeps the error code, by which callers with a fallback recognize
 * this.
 */
function olderHost(refusal: RemoteRequestError): RemoteRequestError {
  return new RemoteRequestError(describeOlderHost(), refusal.status, refusal.code, { cause: refusal })
}

function noFollowUpQueue(cause: unknown): RemoteRequestError {
  const message = t('supervisor.followUpQueue.unsupported')
  return new RemoteRequestError(message, 501, 'follow_up_queue_unsupported', { cause })
}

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

/** Procedures known to the catalogue are typed; a name that is only known at run time takes and gives anything. */
type PayloadOf<Name> = Name extends CallableName ? ProcedurePayload<Name> | ProcedureArgs<Name>[0] : unknown
type ResultOf<Name> = Name extends CallableName ? ProcedureResult<Name> : unknown

/** Taken for refused when only the answer was lost, the user would send them twice. */
const messages: ReadonlySet<string> = new Set(['startThread', 'queueThreadFollowUp'])

/** Notes the files for a message that may wait for the connection, too. Without that, nobody could take its changes back. */
const GOES_WITH_MESSAGE = 'createFileCheckpoint'

/** Large files may have to be fetched for them, or deleted. */
const checkouts: ReadonlySet<string> = new Set(['gitAddWorktree', 'gitRemoveWorktree', 'gitSwitchBranch'])

/** Calls the catalogue's procedures on a host. */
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
    // Looked at before the call: a command must not be carried out and then reported as failed.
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
      comesOnce: messages.has(name) && (payload as ThreadInput).userMessageItemId !== undefined,
      timeoutMs: timeLimitOf(name),
      ...(name === 'startThread' && { headers: { [HEADERS.commandId]: commandIdOf(payload) } }),
      label: `procedure ${name}`,
    } as const
    const { path, label, ...options } = request
    const isPlain = isStart(name) || (onlyReads(name) && timeLimitOf(name) === undefined)
    const send = () => (isPlain ? this.requestJson(path, options) : this.carryOut(path, options))
    const waits = name === 'startThread' || name === GOES_WITH_MESSAGE
    const answered = waits ? this.deliverMessage(send) : send()
    if (name === GOES_WITH_MESSAGE) this.filesNoted = answered.catch(() => undefined)
    const answer = await answered
    if (resultSchema === VOID_RESULT) {
      readAnswer(VoidResultEnvelopeSchema, answer, label, options.mutation)
      return undefined
    }
    return readAnswer(resultEnvelopeSchema(resultSchema), answer, label, options.mutation).result
  }
}

/** They have an id, under which the host answers again. */
const isStart = (name: RoutedProcedureName) => name === 'startThread' || name === 'ensureThreadRunning'

/** Some reads take the rights of a change. The host need not remember what may be a whole file. */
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

/** Callers that can do without the procedure know the refusal by its code. */
function olderHost(refusal: RemoteRequestError): RemoteRequestError {
  return new RemoteRequestError(describeOlderHost(), refusal.status, refusal.code, { cause: refusal })
}

function noFollowUpQueue(cause: unknown): RemoteRequestError {
  const message = t('supervisor.followUpQueue.unsupported')
  return new RemoteRequestError(message, 501, 'follow_up_queue_unsupported', { cause })
}

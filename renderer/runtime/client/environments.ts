/*
 * Wraps a host's HTTP API in typed methods. A method puts together the path and body, then hands
 * them to the inherited `ask` with a label and the schema of the expected answer. Bodies about
 * environments are parsed with their own schemas before sending, and changes that answer with the
 * environment share `#changeEnvironment`. The steps of a thread transfer all go to one path, where
 * the kind of step decides the flags, while its data goes up separately in chunks.
 */
import { lazy } from '../../contracts/kit.ts'
import * as z from 'zod'
import {
  ConversationSearchPageSchema,
  ConversationSearchQuerySchema,
  type ConversationSearchPage,
} from '../../contracts/records/threads/conversationSearch.ts'
import {
  ExperimentCommandResultSchema,
  ExperimentStateSchema,
  type ExperimentCommand,
  type ExperimentCommandResult,
  type ExperimentState,
} from '../../contracts/records/automation/experimentCommand.ts'
import { declaresCapability } from '../../contracts/records/hosts/hostEnvironment.ts'
import {
  EnvironmentAdoptionSchema,
  EnvironmentCreateSchema,
  EnvironmentPairingSchema,
  EnvironmentRevisionSchema,
  EnvironmentTrustProbeSchema,
  EnvironmentTrustSchema,
  EnvironmentUpdateSchema,
  ManagedEnvironmentSchema,
  type EnvironmentAdoption,
  type EnvironmentCreate,
  type EnvironmentPairing,
  type EnvironmentRevision,
  type EnvironmentTrust,
  type EnvironmentTrustProbe,
  type EnvironmentUpdate,
  type ManagedEnvironment,
} from '../../contracts/records/hosts/managedEnvironment.ts'
import {
  MediaTicketRenewalSchema,
  type MediaTicketRenewal,
} from '../../contracts/records/hosts/mediaTicket.ts'
import {
  ThreadTransferAnswerSchema,
  ThreadTransferReceiptSchema,
  type ThreadTransferAnswerTo,
  type ThreadTransferStep,
} from '../../contracts/records/threads/threadTransfer.ts'
import { HEADERS } from '../../contracts/wire/names.ts'
import { apiPath, withQuery } from './apiPath.ts'
import { HostAutomations } from './automations.ts'
import { RemoteRequestError } from './errors.ts'
import type { CommandOptions } from './threads.ts'
import { TIME_LIMITS } from './timeLimits.ts'

/**
 * Loose objects let unknown fields through, so an answer with more fields than expected still
 * passes. A single entry that doesn't match its schema fails the whole list, though.
 */
const EnvironmentsAnswerSchema = lazy(() =>
  z.looseObject({ environments: z.array(ManagedEnvironmentSchema) }),
)
const EnvironmentAnswerSchema = lazy(() => z.looseObject({ environment: ManagedEnvironmentSchema }))
const PairingAnswerSchema = lazy(() => z.looseObject({ pairing: EnvironmentPairingSchema }))

type Reading = { signal?: AbortSignal }

/**
 * Requests for environments, experiments, transferring threads to another host, and searching conversations.
 */
export class HostEnvironments extends HostAutomations {
  async listEnvironments(): Promise<ManagedEnvironment[]> {
    const path = '/api/environments'
    const answer = await this.ask({ path, record: EnvironmentsAnswerSchema, label: 'environment list' })
    return answer.environments
  }

  async getEnvironment(id: string): Promise<ManagedEnvironment> {
    const path = apiPath`/api/environments/${id}`
    return (await this.ask({ path, record: EnvironmentAnswerSchema, label: 'environment' })).environment
  }

  createEnvironment(request: EnvironmentCreate): Promise<ManagedEnvironment> {
    // This method isn't async, so a request that doesn't match the schema throws right at the call
    // instead of rejecting the promise, and nothing is sent.
    return this.#changeEnvironment('/api/environments', EnvironmentCreateSchema.parse(request))
  }

  updateEnvironment(id: string, request: EnvironmentUpdate): Promise<ManagedEnvironment> {
    return this.#changeEnvironment(apiPath`/api/environments/${id}`, EnvironmentUpdateSchema.parse(request))
  }

  async deleteEnvironment(id: string, request: EnvironmentRevision): Promise<void> {
    // The empty loose schema accepts any object, since nothing in the answer is used. A request
    // that doesn't match its schema rejects the promise here, because the method is async.
    await this.ask({
      method: 'POST',
      path: apiPath`/api/environments/${id}/delete`,
      body: EnvironmentRevisionSchema.parse(request),
      mutation: true,
      record: z.looseObject({}),
      label: 'environment delete',
    })
  }

  connectEnvironment(id: string): Promise<ManagedEnvironment> {
    return this.#changeEnvironment(apiPath`/api/environments/${id}/connect`)
  }

  disconnectEnvironment(id: string): Promise<ManagedEnvironment> {
    return this.#changeEnvironment(apiPath`/api/environments/${id}/disconnect`)
  }

  async pairEnvironment(id: string): Promise<EnvironmentPairing> {
    const path = apiPath`/api/environments/${id}/pairing`
    // The answer holds a `pairing` instead of an `environment`, so `#changeEnvironment` can't read
    // it. The mutation flag and time limit are the same as there.
    const request = { method: 'POST', path, mutation: true, timeoutMs: TIME_LIMITS.environment } as const
    return (await this.ask({ ...request, record: PairingAnswerSchema, label: 'environment pairing' })).pairing
  }

  upgradeEnvironment(id: string, request: EnvironmentRevision): Promise<ManagedEnvironment> {
    const body = EnvironmentRevisionSchema.parse(request)
    return this.#changeEnvironment(apiPath`/api/environments/${id}/upgrade`, body)
  }

  async environmentWebSocketTicket(id: string): Promise<MediaTicketRenewal> {
    const ticket = await this.ask({
      method: 'POST',
      path: apiPath`/api/environments/${id}/websocket-ticket`,
      record: MediaTicketRenewalSchema,
      label: 'environment websocket ticket',
    })
    return this.hostClock.withOwnExpiry(ticket)
  }

  probeEnvironmentTrust(id: string): Promise<EnvironmentTrustProbe> {
    // Probing is a POST without the mutation flag. It returns what the probe found, and accepting
    // that is a separate call with its own body.
    return this.ask({
      method: 'POST',
      path: apiPath`/api/environments/${id}/trust-probe`,
      record: EnvironmentTrustProbeSchema,
      label: 'environment trust probe',
    })
  }

  acceptEnvironmentTrust(id: string, request: EnvironmentTrust): Promise<ManagedEnvironment> {
    const body = EnvironmentTrustSchema.parse(request)
    return this.#changeEnvironment(apiPath`/api/environments/${id}/trust-accept`, body)
  }

  adoptLegacyEnvironment(id: string, request: EnvironmentAdoption): Promise<ManagedEnvironment> {
    const body = EnvironmentAdoptionSchema.parse(request)
    return this.#changeEnvironment(apiPath`/api/environments/${id}/adopt-legacy`, body)
  }

  experimentState(): Promise<ExperimentState> {
    return this.ask({ path: '/api/experiments', record: ExperimentStateSchema, label: 'experiment state' })
  }

  async sendExperimentCommand(
    command: ExperimentCommand,
    { commandId }: CommandOptions = {},
  ): Promise<ExperimentCommandResult> {
    // Leaving out the options also ends up here, since they default to an empty object, and so
    // does an empty id. A caller that repeats an uncertain command has to pass the same id again,
    // because a new one would make it a new command.
    if (!commandId) {
      throw new Error(
        'Experiment commands require an explicit per-action commandId so an uncertain retry is reconciled instead of re-applied.',
      )
    }
    // The command is sent as it is, without being parsed first. Its `experimentId` is therefore in
    // the path and in the body, while the command id travels only in a header.
    return this.ask({
      method: 'POST',
      path: apiPath`/api/experiments/${command.experimentId}/command`,
      body: command,
      headers: { [HEADERS.commandId]: commandId },
      mutation: true,
      record: ExperimentCommandResultSchema,
      label: 'experiment command',
    })
  }

  async threadTransfer<Step extends ThreadTransferStep>(
    step: Step,
    { signal }: Reading = {},
  ): Promise<ThreadTransferAnswerTo<Step>> {
    // The two sets at the end decide how a step is sent. For example, `commit` is in both, so it
    // is a mutation with the long transfer limit. `plan` only gets the long limit, and `abort` is
    // only a mutation. An undefined limit leaves the choice to `ask`.
    const answer = await this.ask({
      method: 'POST',
      path: '/api/thread-transfers/command',
      body: step,
      mutation: changingSteps.has(step.kind),
      timeoutMs: longSteps.has(step.kind) ? TIME_LIMITS.transfer : undefined,
      signal,
      record: ThreadTransferAnswerSchema,
      label: 'thread transfer',
    })
    // The schema isn't tied to the step that was sent, so this comparison is what justifies the
    // cast.
    if (answer.kind === step.kind) return answer as ThreadTransferAnswerTo<Step>
    // With this status and code, `isAnswerMissing` treats the error like a gateway failure.
    // `leavesOutcomeOpen` doesn't see a refusal in it either, so a `commit` that ends here may
    // still have happened.
    throw new RemoteRequestError('The host answered a different transfer step.', 502, 'invalid_response')
  }

  /**
   * Uploads a part of the data of a transferred thread. Returns how many bytes the host has received so far.
   */
  async uploadThreadTransferChunk(
    chunk: { transferId: string; offset: number; total: number; sha256: string; data: Uint8Array },
    { signal }: Reading = {},
  ): Promise<number> {
    // `place` keeps `offset`, `total` and `sha256`, which go into the query. The body consists of
    // nothing but the raw bytes, so a field added to the chunk's type would end up in the query
    // too.
    const { transferId, data, ...place } = chunk
    const receipt = await this.ask({
      method: 'POST',
      path: withQuery(apiPath`/api/thread-transfers/${transferId}/package`, place),
      rawBody: data,
      headers: { 'content-type': 'application/octet-stream' },
      mutation: true,
      signal,
      record: ThreadTransferReceiptSchema,
      label: 'thread transfer upload',
    })
    return receipt.received
  }

  async searchConversations(
    query: { query: string; cursor?: string },
    { signal }: Reading = {},
  ): Promise<ConversationSearchPage> {
    // Asking for the environment first means that an unsupported search is never sent. The error
    // is a plain `Error`, so the checks in errors.ts don't take it for a lost connection or a
    // reason to retry.
    if (!declaresCapability(await this.environment({ signal }), 'conversationSearch')) {
      throw new Error('Conversation search is not supported by this host.')
    }
    // `version` comes after the spread, so nothing in the query can replace it.
    const request = ConversationSearchQuerySchema.parse({ ...query, version: '1' })
    return this.ask({
      path: withQuery('/api/search/conversations', request),
      signal,
      record: ConversationSearchPageSchema,
      label: 'conversation search',
    })
  }

  /**
   * Sends a change and unwraps the environment from the answer. Without a body, as for connecting
   * and disconnecting, `body` is simply undefined. The path must lead to a call that answers with
   * an `environment`, or the schema fails.
   */
  async #changeEnvironment(path: string, body?: object): Promise<ManagedEnvironment> {
    const request = {
      method: 'POST',
      path,
      body,
      mutation: true,
      timeoutMs: TIME_LIMITS.environment,
    } as const
    return (await this.ask({ ...request, record: EnvironmentAnswerSchema, label: 'environment' })).environment
  }
}

/**
 * A step missing here is sent as a plain request, so `attachRequestFailureEvidence` wouldn't
 * report that it may have taken effect. Both sets are declared after the class, which works
 * because methods read them only when called.
 */
const changingSteps: ReadonlySet<ThreadTransferStep['kind']> = new Set(['commit', 'abort', 'release'])
/**
 * Steps of transferring a thread that can take long, because Git searches a large repository, or packs or
 * unpacks its commits.
 */
const longSteps: ReadonlySet<ThreadTransferStep['kind']> = new Set(['describe', 'plan', 'export', 'commit'])

import { isTurnActiveStatus, type Thread, type ThreadStatus } from '../../contracts/records/threads/thread.ts'
import {
  ThreadConfigSchema,
  ThreadPermissionsSchema,
  type ThreadConfig,
} from '../../contracts/records/threads/threadConfig.ts'
import { threadConfigsEqual } from '../../contracts/records/threads/threadConfigEquality.ts'
import { normalizeEffort } from '../../agents/threadConfig/effortNames.ts'
import { type PendingThreads, withPending } from './pendingThread.ts'
import { selectOptionOfRole } from './sessionConfigOptions.ts'

/*
 * The user may change a thread's configuration while its agent runs. Until the host has the change, it keeps
 * reporting the old configuration. The pending changes stored here are applied on top of those reports.
 */

/** Changes to a thread's configuration that its host doesn't have yet. */
export type PendingThreadConfig = {
  /**
   * The thread's agent and host when the user made the changes. If either is different now, the changes are
   * dropped.
   */
  owner: Owner
  config: ThreadConfig
  /** Keys of the changed settings that aren't being sent right now. */
  keys: ConfigKey[]
  /** Numbers that show whether a setting was changed again after it was sent. */
  revisions: Partial<Record<ConfigKey, number>>
  /** Ids of submissions that are still being sent. */
  submissions: number[]
}

/** A configuration sent to the host. `keys` are the pending keys that it included. */
export type ThreadConfigSubmission = PendingThreadConfig & { id: number }

type Owner = Pick<Thread, 'agentKind' | 'agentInstanceId' | 'presentationMode' | 'remoteServerId'>
type ConfigKey = keyof (typeof ThreadConfigSchema)['shape']

const configKeys = Object.keys(ThreadConfigSchema.shape) as ConfigKey[]

/** Keys whose values are only valid for one model. */
const modelDependentKeys: ReadonlySet<ConfigKey> = new Set([
  'model',
  'effort',
  'contextSize',
  'fast',
  'thinking',
  'workflows',
  'selectionBinding',
])

const permissionKeys = Object.keys(ThreadPermissionsSchema.shape) as ConfigKey[]

/** The last number that was given to a revision or a submission. */
let lastNumber = 0

/**
 * Returns the pending changes after the user chose `config`. Undefined for terminal threads, because a
 * terminal's agent gets its settings only when it starts.
 */
export function trackPendingThreadConfig(
  thread: Thread,
  config: ThreadConfig,
  existing: PendingThreadConfig | undefined,
): PendingThreadConfig | undefined {
  if (thread.presentationMode !== 'gui') return undefined
  const held = existing && isOwnedBy(existing, thread) ? existing : undefined
  const changesModel = !agreeOn('model', thread.config, config)
  const changed = configKeys.filter(
    (key) => (changesModel && modelDependentKeys.has(key)) || !agreeOn(key, thread.config, config),
  )
  const keys = [...new Set([...(held?.keys ?? []), ...changed])]
  const submissions = held?.submissions ?? []
  if (keys.length === 0 && submissions.length === 0) return undefined
  const revisions = { ...held?.revisions }
  for (const key of changed) revisions[key] = ++lastNumber
  return { owner: ownerOf(thread), config, keys, revisions, submissions }
}

/** Separates the pending changes that the sent configuration includes from those that stay pending. */
export function submitPendingThreadConfig(
  entry: PendingThreadConfig,
  sent: ThreadConfig,
): { entry: PendingThreadConfig; submission: ThreadConfigSubmission } {
  const isOtherModel = sent.model !== entry.config.model
  const stays = (key: ConfigKey) =>
    (isOtherModel && modelDependentKeys.has(key)) || !agreeOn(key, entry.config, sent)
  const id = ++lastNumber
  return {
    entry: { ...entry, keys: entry.keys.filter(stays), submissions: [...entry.submissions, id] },
    submission: { ...entry, id, keys: entry.keys.filter((key) => !stays(key)) },
  }
}

/**
 * Returns the pending changes of a thread's configuration after an attempt to send them. If it has definitely
 * failed, its changes are pending again.
 */
export function settleThreadConfigSubmission(
  thread: Thread,
  entry: PendingThreadConfig,
  submission: ThreadConfigSubmission,
  failedDefinitely: boolean,
): PendingThreadConfig | undefined {
  if (!isOwnedBy(submission, thread) || !entry.submissions.includes(submission.id)) return entry
  // If the host has refused the submitted changes, they are pending again. This excludes settings that the
  // user has changed once more after the submission.
  const returning = failedDefinitely
    ? submission.keys.filter((key) => entry.revisions[key] === submission.revisions[key])
    : []
  return normalizePendingEffort(thread, {
    ...entry,
    config: withKeysOf(entry.config, submission.config, returning),
    keys: [...new Set([...entry.keys, ...returning])],
    submissions: entry.submissions.filter((id) => id !== submission.id),
  })
}

/**
 * Returns the pending changes without the permissions that the host has just accepted. Permissions can be
 * sent on their own, before the next message. If they stayed pending, that message would send them again, and
 * undo what another window has chosen since.
 */
export function withoutTakenPermissions(
  entry: PendingThreadConfig,
  taken: ThreadConfig,
  { isWorking }: { isWorking: boolean },
): PendingThreadConfig | undefined {
  // An agent in plan mode reports that mode until its turn ends. If the user has turned it off, keep that
  // change pending until then.
  const isTaken = (key: ConfigKey) =>
    permissionKeys.includes(key) &&
    agreeOn(key, entry.config, taken) &&
    (key !== 'mode' || taken.mode === 'plan' || !isWorking)
  return withKeys(
    entry,
    entry.keys.filter((key) => !isTaken(key)),
  )
}

/**
 * After the user has turned plan mode off, that change is pending until the host reports an idle agent that
 * no longer plans. Drops the change then. Otherwise this window wouldn't show it if another window turned
 * plan mode on again.
 */
export function withoutFinishedPlan(
  entry: PendingThreadConfig | undefined,
  status: ThreadStatus,
  reported: ThreadConfig | undefined,
): PendingThreadConfig | undefined {
  if (!entry || !reported || isTurnActiveStatus(status)) return entry
  const { mode = 'agent' } = reported
  if (mode === 'plan' || mode !== (entry.config.mode ?? 'agent')) return entry
  return withKeys(
    entry,
    entry.keys.filter((key) => key !== 'mode'),
  )
}

/** Whether the host may not have received the permissions that the user chose here. */
export const holdsPermissions = ({ keys, submissions }: PendingThreadConfig): boolean =>
  submissions.length > 0 || keys.some((key) => permissionKeys.includes(key))

export const withoutPermissions = (entry: PendingThreadConfig): PendingThreadConfig | undefined =>
  withKeys(
    entry,
    entry.keys.filter((key) => !permissionKeys.includes(key)),
  )

export const holdsModel = ({ keys }: PendingThreadConfig): boolean =>
  keys.some((key) => modelDependentKeys.has(key))

/** Returns the thread with the model that its host reports, and drops the pending changes to the model. */
export function withReportedModel(
  thread: Thread,
  entry: PendingThreadConfig,
  reported: ThreadConfig,
): { thread: Thread; entry: PendingThreadConfig | undefined } {
  const keys = [...modelDependentKeys]
  return {
    thread: { ...thread, config: withKeysOf(thread.config, reported, keys) },
    entry: withKeys(
      entry,
      entry.keys.filter((key) => !modelDependentKeys.has(key)),
    ),
  }
}

function withKeys(entry: PendingThreadConfig, keys: ConfigKey[]): PendingThreadConfig | undefined {
  if (keys.length === 0 && entry.submissions.length === 0) return undefined
  return keys.length === entry.keys.length ? entry : { ...entry, keys }
}

/** Applies the pending changes to the configuration that the host reports. */
export function applyPendingThreadConfig(thread: Thread, entry: PendingThreadConfig | undefined): Thread {
  const pending = entry && normalizePendingEffort(thread, entry)
  const differing = pending?.keys.filter((key) => !agreeOn(key, thread.config, pending.config)) ?? []
  if (!pending || differing.length === 0) return thread
  return { ...thread, config: withKeysOf(thread.config, pending.config, differing) }
}

export function prunePendingThreadConfigs(
  pending: PendingThreads,
  threads: readonly Thread[],
): PendingThreads {
  let kept = pending
  for (const [id, { config: entry }] of Object.entries(pending)) {
    if (!entry) continue
    const thread = threads.find((each) => each.id === id)
    kept = withPending(kept, id, { config: thread && normalizePendingEffort(thread, entry) })
  }
  return kept
}

/**
 * Drops pending changes that no longer apply: all of them if the thread has another agent or host now, or the
 * reasoning effort if the live session doesn't offer it for the model.
 */
export function normalizePendingEffort(
  thread: Thread,
  entry: PendingThreadConfig,
): PendingThreadConfig | undefined {
  if (!isOwnedBy(entry, thread)) return undefined
  const keys = isEffortRefused(thread, entry.config)
    ? entry.keys.filter((key) => key !== 'effort')
    : entry.keys
  return withKeys(entry, keys)
}

function isEffortRefused(thread: Thread, { model, effort }: ThreadConfig): boolean {
  if (!effort || selectOptionOfRole(thread, 'model')?.currentValue !== model) return false
  const offered = selectOptionOfRole(thread, 'effort')?.values ?? []
  return !offered.some(({ value }) => normalizeEffort(value) === normalizeEffort(effort))
}

function agreeOn(key: ConfigKey, a: ThreadConfig, b: ThreadConfig): boolean {
  if (key === 'model') return a.model === b.model
  return threadConfigsEqual({ model: a.model, [key]: a[key] }, { model: a.model, [key]: b[key] })
}

/** Copies these keys from `source`, and removes those that `source` lacks. */
function withKeysOf(config: ThreadConfig, source: ThreadConfig, keys: readonly ConfigKey[]): ThreadConfig {
  if (keys.length === 0) return config
  const next: Record<string, unknown> = { ...config }
  for (const key of keys) {
    if (source[key] === undefined) delete next[key]
    else next[key] = source[key]
  }
  return next as ThreadConfig
}

function ownerOf(thread: Thread): Owner {
  const { agentKind, agentInstanceId, presentationMode, remoteServerId } = thread
  return {
    agentKind,
    presentationMode,
    ...(agentInstanceId && { agentInstanceId }),
    ...(remoteServerId && { remoteServerId }),
  }
}

function isOwnedBy({ owner }: { owner: Owner }, thread: Thread): boolean {
  return (
    owner.agentKind === thread.agentKind &&
    owner.agentInstanceId === thread.agentInstanceId &&
    owner.presentationMode === thread.presentationMode &&
    owner.remoteServerId === thread.remoteServerId
  )
}

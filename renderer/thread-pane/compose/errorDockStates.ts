import type { Thread } from '../../contracts/records/threads/thread.ts'
import { t } from '../../frame/text/t.ts'
import type { AppState } from '../../state/app/types.ts'
import { threadsById } from '../../state/selectors/records.ts'
import type { RuntimeItem, ThreadRuntimeState } from '../../state/conversation/items/types.ts'

export type ErrorDockState = {
  sourceItemId: string
  /** Never empty. */
  message: string
  /** Undefined for errors. */
  severity?: 'warning'
  /** Set for a warning that is only information from the agent. */
  isNotice?: boolean
  reason?: string
}

const noErrors: ErrorDockState[] = []
type Errors = {
  promptId: string | undefined
  ids: readonly string[]
  /** Number of errors that came before the agent did anything. */
  atStart: number
}
type Known = { errors: Errors; told: readonly ErrorDockState[]; shown: ErrorDockState[] }
const knownByIds = new WeakMap<readonly string[], Known>()

/**
 * Errors since the user's last message, oldest first. Cached, because this runs with every
 * change of the store.
 */
export function selectErrorDockStates(
  state: Pick<ThreadRuntimeState, 'runtimeItemIdsByThread' | 'runtimeItemsByIdByThread'>,
  threadId: string,
): ErrorDockState[] {
  const ids = state.runtimeItemIdsByThread[threadId]
  if (!ids) return noErrors
  const items = state.runtimeItemsByIdByThread[threadId] ?? {}
  const known = knownByIds.get(ids)
  const errors = known?.errors ?? errorsSinceLastPrompt(ids, items)
  // If the message was sent again, the reasons why it failed before are outdated.
  const isSentAgain = items[errors.promptId ?? '']?.payload.isUnsent === false
  // Read the errors again even if their ids are cached, because an agent updates the text while it retries.
  const told = errors.ids.flatMap((id, index) => {
    const entry = errorDockState(items[id])
    return !entry || (isSentAgain && index < errors.atStart && isFailure(entry)) ? [] : entry
  })
  if (known && isSameList(known.told, told)) return known.shown
  const shown = told.length > 0 ? told.filter(isNews) : noErrors
  knownByIds.set(ids, { errors, told, shown })
  return shown
}

/**
 * Whether to show an entry. Leaves out repetitions, because an agent may give the same warning in each step,
 * even after the user has dismissed it.
 */
const isNews = (entry: ErrorDockState, index: number, told: readonly ErrorDockState[]) =>
  isFailure(entry)
    ? !saysTheSame(entry, told[index + 1])
    : told.findIndex((other) => saysTheSame(entry, other)) === index

function errorsSinceLastPrompt(ids: readonly string[], items: Readonly<Record<string, RuntimeItem>>): Errors {
  const lastPrompt = ids.findLastIndex((id) => items[id]?.type === 'user_message')
  const since = ids.slice(lastPrompt + 1)
  const isError = (id: string) => items[id]?.type === 'error'
  const firstOther = since.findIndex((id) => !isError(id))
  return {
    promptId: ids[lastPrompt],
    ids: since.filter(isError),
    atStart: firstOther === -1 ? since.length : firstOther,
  }
}

export const isFailure = (entry: ErrorDockState | undefined): boolean =>
  entry !== undefined && entry.severity === undefined

/**
 * Returns a failure that the conversation has to show, because the user's next message has removed it from
 * the panel above the composer.
 */
export function selectPastFailure(
  state: Pick<ThreadRuntimeState, 'runtimeItemIdsByThread' | 'runtimeItemsByIdByThread'>,
  threadId: string,
  itemId: string,
): ErrorDockState | undefined {
  const ids = state.runtimeItemIdsByThread[threadId] ?? []
  const items = state.runtimeItemsByIdByThread[threadId] ?? {}
  const entry = errorDockState(items[itemId])
  const position = ids.lastIndexOf(itemId)
  if (!entry || saysTheSame(entry, errorDockState(items[ids[position + 1] ?? '']))) return undefined
  const isPast = ids.some((id, index) => index > position && items[id]?.type === 'user_message')
  return isPast ? entry : undefined
}

const isSameList = (a: readonly unknown[], b: readonly unknown[]) =>
  a.length === b.length && a.every((entry, index) => entry === b[index])

const saysTheSame = (a: ErrorDockState, b: ErrorDockState | undefined) =>
  a.message === b?.message && a.severity === b.severity && a.reason === b.reason

const entries = new WeakMap<RuntimeItem, ErrorDockState>()

export function errorDockState(item: RuntimeItem | undefined): ErrorDockState | undefined {
  if (item?.type !== 'error') return undefined
  const { message, severity, isNotice, reason } = item.payload
  const text = typeof message === 'string' ? message.trim() : ''
  if (!text || STOPPED_BY_USER.test(text)) return undefined
  const entry = entries.get(item) ?? {
    sourceItemId: item.id,
    message: text,
    ...(severity === 'warning' && { severity }),
    ...(isNotice === true && { isNotice }),
    ...(typeof reason === 'string' && { reason }),
  }
  entries.set(item, entry)
  return entry
}

/** Some agents report the user's own stop as an error. */
const STOPPED_BY_USER = /^\[?request (?:was )?(?:interrupted|aborted|cancell?ed)(?: by user)?\.?\]?$/i

const STATUS_ERROR = 'thread-status-error:'

/**
 * Returns the error of a failed thread. Its id contains no time, because the window and the host record
 * different times, and a dismissed error would reappear with the other one.
 */
export function statusErrorDockState(
  thread: Pick<Thread, 'status' | 'errorMessage'> | undefined,
): ErrorDockState | undefined {
  if (thread?.status !== 'error') return undefined
  const message = thread.errorMessage?.trim() || unexplainedFailure()
  return { sourceItemId: `${STATUS_ERROR}${message}`, message }
}

/**
 * Like `statusErrorDockState`, but returns undefined if the thread only failed because its last message reached
 * no agent, for instance because the user doesn't trust the folder. The message itself shows that.
 */
export function selectStatusError(
  {
    threads,
    runtimeItemIdsByThread,
    runtimeItemsByIdByThread,
  }: Pick<AppState, 'threads' | 'runtimeItemIdsByThread' | 'runtimeItemsByIdByThread'>,
  threadId: string,
): ErrorDockState | undefined {
  const thread = threadsById(threads).get(threadId)
  const error = statusErrorDockState(thread)
  if (!error || thread?.errorMessage?.trim()) return error
  const items = runtimeItemsByIdByThread[threadId] ?? {}
  const lastMessage = runtimeItemIdsByThread[threadId]?.findLast((id) => items[id]?.type === 'user_message')
  return items[lastMessage ?? '']?.payload.clientInputDelivery === 'failed' ? undefined : error
}

/**
 * Removes the thread's failures from the dismissed errors, so that they are shown again if they recur. Call
 * when the thread has continued.
 */
export const withoutStatusErrors = (dismissedIds: readonly string[]): readonly string[] =>
  dismissedIds.some((id) => id.startsWith(STATUS_ERROR))
    ? dismissedIds.filter((id) => !id.startsWith(STATUS_ERROR))
    : dismissedIds

const unexplainedFailure = () => t('The agent stopped with an error.')

/**
 * Adds the error of the thread itself, unless the timeline already has an error that says the same or more.
 */
export function withStatusError(
  errors: readonly ErrorDockState[],
  statusError: ErrorDockState | undefined,
): readonly ErrorDockState[] {
  if (!statusError) return errors
  const isUnexplained = statusError.message === unexplainedFailure()
  const isTold = errors.some(
    ({ message, severity }) => message === statusError.message || (isUnexplained && !severity),
  )
  return isTold ? errors : [...errors, statusError]
}

const AUTHENTICATION_FAILURE =
  /failed to authenticate|invalid authentication credentials|api error: 401|please run \/login|session expired|authentication_failed|oauth_org_not_allowed|log out and sign in again|unexpected status 401|\bnot logged in\b/i

export function isAuthenticationFailure(text: string): boolean {
  return AUTHENTICATION_FAILURE.test(text)
}

/** Removes errors that asked the user to sign in. Call once the user has done so. */
export function dismissAuthenticationFailures(
  errors: readonly ErrorDockState[],
  dismiss: (sourceItemId: string) => void,
): void {
  for (const { message, sourceItemId } of errors) if (isAuthenticationFailure(message)) dismiss(sourceItemId)
}

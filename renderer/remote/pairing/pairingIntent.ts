import { parseUrl } from '../../contracts/helpers/parseUrl.ts'
import { PairingDuplicateTracker } from './PairingDuplicateTracker.ts'
import { isConsumedPairingFingerprint, pairingFingerprint } from './pairingLink.ts'

/*
 * Decides whether a pairing may start. A link can be opened twice, come from outside the app, or arrive while
 * another pairing is running.
 */

export type PairingIntentState = 'idle' | 'pendingConfirmation' | 'pairInFlight' | 'paired'
/** The action that the caller has to perform. */
export type PairingIntentEffect =
  | 'ignore'
  | 'storePending'
  | 'beginPair'
  | 'clearPending'
  | 'releaseInFlight'
  | 'consumeFingerprint'
  | 'clearAll'
export type PairingIntentEvent =
  /** `external` means that the link wasn't entered by the user in this client. */
  | { type: 'candidateSeen'; external: boolean }
  | { type: 'confirmPending' | 'cancelPending' | 'pairAttemptFailed' | 'pairCommitted' | 'reset' }

export interface PairingCandidate {
  endpoint: string
  hostDisplay: string
  credential: string
  digest: string
  isCleartextLan: boolean
  replacesExistingPair: boolean
}
export interface PairingIntentContext {
  candidate: PairingCandidate | null
  tracker: PairingDuplicateTracker
  consumedFingerprints: ReadonlySet<string>
  /** Whether pairing with the host of this link would replace an existing pairing. */
  hasExistingPair: boolean
}

type Guard = 'candidateIncomplete' | 'duplicateFingerprint' | 'externalConfirmationRequired'
type Transition = {
  from: PairingIntentState
  on: PairingIntentEvent['type']
  /** The transition applies if any of these is true. */
  guards?: readonly Guard[]
  to: PairingIntentState
  effect: PairingIntentEffect
}

/**
 * The rules that decide what happens to a pairing. The first matching one applies. Clients on other platforms
 * use the same rules.
 */
const transitions: readonly Transition[] = [
  { from: 'idle', on: 'candidateSeen', guards: ['candidateIncomplete'], to: 'idle', effect: 'ignore' },
  { from: 'idle', on: 'candidateSeen', guards: ['duplicateFingerprint'], to: 'idle', effect: 'ignore' },
  {
    from: 'idle',
    on: 'candidateSeen',
    guards: ['externalConfirmationRequired'],
    to: 'pendingConfirmation',
    effect: 'storePending',
  },
  { from: 'idle', on: 'candidateSeen', to: 'pairInFlight', effect: 'beginPair' },
  { from: 'pendingConfirmation', on: 'confirmPending', to: 'pairInFlight', effect: 'beginPair' },
  { from: 'pendingConfirmation', on: 'cancelPending', to: 'idle', effect: 'clearPending' },
  { from: 'pairInFlight', on: 'pairAttemptFailed', to: 'idle', effect: 'releaseInFlight' },
  { from: 'pairInFlight', on: 'pairCommitted', to: 'paired', effect: 'consumeFingerprint' },
  { from: 'pendingConfirmation', on: 'reset', to: 'idle', effect: 'clearAll' },
  { from: 'paired', on: 'reset', to: 'idle', effect: 'clearAll' },
  { from: 'idle', on: 'reset', to: 'idle', effect: 'clearAll' },
]

export function pairingIntentTransition(
  state: PairingIntentState,
  event: PairingIntentEvent,
  context: PairingIntentContext,
): { state: PairingIntentState; effect: PairingIntentEffect | undefined } {
  const row = transitions.find(
    ({ from, on, guards }) =>
      from === state &&
      on === event.type &&
      (!guards || guards.some((guard) => holds[guard](event, context))),
  )
  return row ? { state: row.to, effect: row.effect } : { state, effect: undefined }
}

const holds: Record<Guard, (event: PairingIntentEvent, context: PairingIntentContext) => boolean> = {
  candidateIncomplete: (_event, { candidate }) => !candidate?.endpoint || !candidate.credential,
  duplicateFingerprint(_event, { candidate, consumedFingerprints, tracker }) {
    if (!candidate?.endpoint || !candidate.credential) return false
    const fingerprint = pairingFingerprint(candidate.endpoint, candidate.credential)
    return (
      isConsumedPairingFingerprint(fingerprint, consumedFingerprints) ||
      tracker.decide(fingerprint) === 'ignoreDuplicate'
    )
  },
  externalConfirmationRequired: (event, { candidate, hasExistingPair }) =>
    event.type === 'candidateSeen' &&
    event.external &&
    (hasExistingPair || needsExternalPairingConfirmation(true, candidate?.endpoint ?? '')),
}

/**
 * Whether the user has to confirm a link from outside, since anyone can send one. Links to this machine are
 * harmless.
 */
export function needsExternalPairingConfirmation(isExternal: boolean, endpoint: string): boolean {
  return isExternal && !isLoopbackPairingUrl(endpoint)
}

export function isLoopbackPairingUrl(address: string): boolean {
  const url = parseUrl(address)
  return url !== undefined && isLoopbackPairingHost(url.hostname)
}

export function isLoopbackPairingHost(hostname: string): boolean {
  return ['localhost', '127.0.0.1', '::1', '[::1]'].includes(hostname) || hostname.endsWith('.localhost')
}

/* These functions are for views in which the user pairs one host at a time. */

export function resetPairingIntent(
  state: PairingIntentState,
  endpoint: string,
  credential: string,
): PairingIntentState {
  const isOver = state === 'paired' || state === 'pendingConfirmation'
  return isOver ? feed(state, { type: 'reset' }, endpoint, credential).state : state
}

/** Returns `began: false` if a value is missing or a pairing is already running. */
export function beginPairingIntent(
  state: PairingIntentState,
  endpoint: string,
  credential: string,
): { state: PairingIntentState; began: boolean } {
  const next = feed(state, { type: 'candidateSeen', external: false }, endpoint, credential)
  return next.effect === 'beginPair' ? { state: next.state, began: true } : { state, began: false }
}

export function commitPairingIntent(
  state: PairingIntentState,
  endpoint: string,
  credential: string,
): PairingIntentState {
  return feed(state, { type: 'pairCommitted' }, endpoint, credential).state
}

export function failPairingIntent(
  state: PairingIntentState,
  endpoint: string,
  credential: string,
): PairingIntentState {
  return feed(state, { type: 'pairAttemptFailed' }, endpoint, credential).state
}

export function pairingIntentContext(endpoint: string, credential: string): PairingIntentContext {
  return {
    candidate: {
      endpoint,
      hostDisplay: endpoint,
      credential,
      digest: '',
      isCleartextLan: false,
      replacesExistingPair: false,
    },
    tracker: new PairingDuplicateTracker(),
    consumedFingerprints: new Set(),
    hasExistingPair: false,
  }
}

function feed(state: PairingIntentState, event: PairingIntentEvent, endpoint: string, credential: string) {
  return pairingIntentTransition(state, event, pairingIntentContext(endpoint, credential))
}

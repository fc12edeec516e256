import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { ClientSubmission } from './submissionRecord.ts'

/* While a message is being sent, its window holds a lock. Without that, other windows couldn't see whether
 * the sending continues or was interrupted. */

const lockNameOf = (id: string) => `quorvane.client-draft.submission.${id}`
const releases = new Map<string, (value: void) => void>()

export function beginAttempt(id: string): Promise<void> {
  return new Promise((begun) => {
    if (!navigator.locks) return begun()
    const hold = () =>
      new Promise<void>((release) => {
        releases.set(id, release)
        begun()
      })
    ignoreFailure(navigator.locks.request(lockNameOf(id), hold).finally(begun))
  })
}

export function endAttempt(id: string): void {
  releases.get(id)?.()
  releases.delete(id)
}

/**
 * Returns a function that checks whether a stored message is still being sent. Such messages must be neither
 * deleted nor offered to the user.
 */
export async function readLiveAttempts(): Promise<(record: ClientSubmission) => boolean> {
  const held = (await navigator.locks?.query())?.held ?? []
  return ({ id, state }) =>
    (state === 'prepared' || state === 'dispatching') && held.some(({ name }) => name === lockNameOf(id))
}

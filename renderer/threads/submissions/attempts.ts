import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import type { ClientSubmission } from './submissionRecord.ts'

/* A record alone doesn't tell a send that was cut off from one that some window is still at. Its lock does. */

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

/** A test for the records that are neither to be cleared away nor to be offered to the user. */
export async function readLiveAttempts(): Promise<(record: ClientSubmission) => boolean> {
  const held = (await navigator.locks?.query())?.held ?? []
  return ({ id, state }) =>
    (state === 'prepared' || state === 'dispatching') && held.some(({ name }) => name === lockNameOf(id))
}

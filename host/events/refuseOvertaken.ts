import type { AsSeen } from '../../renderer/contracts/records/asSeen.ts'
import { createThreadStateStore } from '../history/threadStateStore.ts'
import type { HostContext } from '../hostContext.ts'
import { HostError } from '../http/hostError.ts'
import { readHostValue, writeHostValue } from '../store/hostValues.ts'
import type { Store } from '../store/openStore.ts'

const RUNS = 'runs'
const MAX_RUNS = 100

/**
 * Adds the id of this run of the host to a stored list. The ids are random, so only their order in the list
 * shows which run was earlier. Call once when the host starts.
 */
export function noteRun(store: Store, epoch: string): void {
  writeHostValue(store, RUNS, [...(readHostValue<string[]>(store, RUNS) ?? []), epoch].slice(-MAX_RUNS))
}

/**
 * Refuses a request if the agent of one of these threads was sent a message that the client hadn't seen yet.
 * A phone's request may arrive minutes after the tap, and another device may have been used meanwhile. Older
 * clients don't send `asSeen` and aren't checked.
 */
export function refuseOvertaken(
  { store }: Pick<HostContext, 'store'>,
  asSeen: AsSeen | undefined,
  threadIds: readonly string[],
): void {
  if (!asSeen) return
  const runs = readHostValue<string[]>(store, RUNS) ?? []
  const states = createThreadStateStore(store)
  const isOvertaken = threadIds.some((id) => {
    const { writtenAt } = states.read(id)
    if (!writtenAt) return false
    if (writtenAt.epoch === asSeen.epoch) return writtenAt.seq >= asSeen.seq
    return runs.indexOf(writtenAt.epoch) > runs.indexOf(asSeen.epoch)
  })
  if (!isOvertaken) return
  const message =
    'Somebody has written there in the meantime, so nothing was changed. Take a look, then try again.'
  throw new HostError(409, 'overtaken', message)
}

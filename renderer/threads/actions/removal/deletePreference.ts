import { readStoredFlag, writeStoredFlag } from '../../../contracts/settings/storedValues.ts'

const KEY = 'quorvane-confirm-thread-delete'

/** Whether to ask the user before deleting threads. Each client stores its own setting. */
export const confirmsThreadDeletes = (): boolean => readStoredFlag(KEY, true)

export const setConfirmsThreadDeletes = (confirms: boolean): void => writeStoredFlag(KEY, confirms)

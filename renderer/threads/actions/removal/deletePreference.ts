import { readStoredFlag, writeStoredFlag } from '../../../contracts/settings/storedValues.ts'

const KEY = 'quorvane-confirm-thread-delete'

/** Whether the user is asked before threads are deleted. Each client keeps its own answer. */
export const confirmsThreadDeletes = (): boolean => readStoredFlag(KEY, true)

export const setConfirmsThreadDeletes = (confirms: boolean): void => writeStoredFlag(KEY, confirms)

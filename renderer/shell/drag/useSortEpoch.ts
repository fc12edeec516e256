import { create } from 'zustand'

const useEpoch = create<number>()(() => 0)

/**
 * Returns the `key` of every sortable list. The drag library moves rows in the DOM during a drag. If the drag
 * then sorts nothing, only remounting the list restores the order.
 */
export const useSortEpoch = (): number => useEpoch()

export const redrawSortableLists = (): void => useEpoch.setState((epoch) => epoch + 1, true)

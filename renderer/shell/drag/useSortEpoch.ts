import { create } from 'zustand'

const useEpoch = create<number>()(() => 0)

/**
 * The `key` of every sortable list. The toolkit moves rows in the page while they are dragged; when the drag then
 * sorts nothing, only a fresh list puts them back.
 */
export const useSortEpoch = (): number => useEpoch()

export const redrawSortableLists = (): void => useEpoch.setState((epoch) => epoch + 1, true)

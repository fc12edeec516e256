import { useState } from 'react'

/** The current row of a list that is steered from the editor: the first, whenever `listKey` tells of another list. */
export function useActiveIndex(listKey: string, length: number) {
  const [state, setState] = useState({ listKey, index: 0 })
  if (state.listKey !== listKey) setState({ listKey, index: 0 })
  const activeIndex = state.listKey === listKey ? state.index : 0
  const setActiveIndex = (index: number) => setState({ listKey, index })
  return {
    activeIndex,
    setActiveIndex,
    step: (by: 1 | -1) => setActiveIndex((activeIndex + by + length) % length),
  }
}

import { useState } from 'react'

/**
 * The current row of a list that is steered from the editor: the first, until the user has gone to another. That one is
 * held by its key, since a late answer moves rows.
 */
export function useActiveIndex(query: string | undefined, keys: readonly string[]) {
  const [chosen, setChosen] = useState<{ query: string | undefined; key: string | undefined }>()
  if (chosen && chosen.query !== query) setChosen(undefined)
  const activeIndex = chosen?.key && chosen.query === query ? Math.max(0, keys.indexOf(chosen.key)) : 0
  const setActiveIndex = (index: number) => setChosen({ query, key: keys[index] })
  return {
    activeIndex,
    setActiveIndex,
    step: (by: 1 | -1) => setActiveIndex((activeIndex + by + keys.length) % keys.length),
  }
}

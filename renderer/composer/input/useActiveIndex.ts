import { useState } from 'react'

/**
 * The active row of a list that is controlled from the editor. This is the first row, until the user moves to
 * another one. That one is stored by key, because late results can move rows.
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

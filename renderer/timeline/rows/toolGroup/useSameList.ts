import { isSameList } from '../../../contracts/helpers/isSameList.ts'
import { useState } from 'react'

/** Returns the former array as long as the new ones have the same elements. */
export function useSameList<Element>(list: readonly Element[]): readonly Element[] {
  const [kept, keep] = useState(list)
  if (isSameList(kept, list)) return kept
  keep(list)
  return list
}

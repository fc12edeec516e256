import { isSameList } from '../../../contracts/helpers/isSameList.ts'
import { useState } from 'react'

/** The earlier list, for as long as the new ones hold the same elements. */
export function useSameList<Element>(list: readonly Element[]): readonly Element[] {
  const [kept, keep] = useState(list)
  if (isSameList(kept, list)) return kept
  keep(list)
  return list
}

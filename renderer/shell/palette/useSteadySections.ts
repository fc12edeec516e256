import { useEffect, useEffectEvent, useState } from 'react'
import type { PaletteSection } from './paletteResults.ts'

/** How long the order of the results may still change, because the user hasn't read the list yet. */
const READING_TAKES_MS = 400

type Read = { searchKey: string; categories: readonly string[]; firstRow: string | undefined }

/**
 * Keeps the order of the results once the user has had time to read them. Later sections are added at the
 * end, and the first row stays the one that Enter opens. A new `searchKey` starts again.
 */
export function useSteadySections(found: readonly PaletteSection[], searchKey: string) {
  const [lastRead, setRead] = useState<Read>()
  const read = lastRead?.searchKey === searchKey ? lastRead : undefined
  const placeOf = ({ category }: PaletteSection) =>
    (read?.categories.includes(category) ? read.categories.indexOf(category) : read?.categories.length) ?? 0
  const sections = found.toSorted((a, b) => placeOf(a) - placeOf(b))

  const shown = sections.map(({ category }) => category)
  const shownKey = shown.join()
  const noteRead = useEffectEvent(() => {
    const firstRow = read?.firstRow ?? sections[0]?.results[0]?.key
    setRead({ searchKey, categories: shown, firstRow })
  })
  useEffect(() => {
    const timer = setTimeout(noteRead, READING_TAKES_MS)
    return () => clearTimeout(timer)
  }, [searchKey, shownKey])

  return { sections, firstRow: read?.firstRow }
}

import * as z from 'zod'
import { create } from 'zustand'
import { keepTyped } from '../../state/persistence/keepInSession.ts'

const ReadingPlaceSchema = z.object({
  itemId: z.string(),
  block: z.optional(z.number()),
  top: z.number(),
  height: z.optional(z.number()),
})
/**
 * A reading position: a row, and how far below the view's top edge it begins. Not a scroll position, because
 * the heights of the rows above are only estimates. Inside a long row, it refers to a paragraph, because the
 * row's height depends on the pane's width.
 */
export type ReadingPlace = z.infer<typeof ReadingPlaceSchema>

const PlacesSchema = z.object({ places: z.array(z.tuple([z.string(), ReadingPlaceSchema])) })

const MOST_PLACES = 100

/** The reading positions of threads that the user left somewhere above their end, the latest first. */
const useReadingPlacesStore = create<z.infer<typeof PlacesSchema>>()(() => ({ places: [] }))

// Stored, because phones reload a page that was in the background for a while, and the user wants to read on.
keepTyped(useReadingPlacesStore, 'quorvane-reading-places', PlacesSchema)

export const readingPlaceOf = (threadId: string): ReadingPlace | undefined =>
  useReadingPlacesStore.getState().places.find(([id]) => id === threadId)?.[1]

/** Stores where to open the thread again. Without a place, it opens at its end. */
export function keepReadingPlace(threadId: string, place: ReadingPlace | undefined): void {
  useReadingPlacesStore.setState(({ places }) => {
    const others = places.filter(([id]) => id !== threadId)
    if (place) others.unshift([threadId, place])
    return { places: others.slice(0, MOST_PLACES) }
  })
}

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
 * The first row in view, and how far below the view's edge it begins; or the same of one of its paragraphs, since a row is as
 * high as the pane is narrow. Heights above it are only guessed.
 */
export type ReadingPlace = z.infer<typeof ReadingPlaceSchema>

const PlacesSchema = z.object({ places: z.array(z.tuple([z.string(), ReadingPlaceSchema])) })

const MOST_PLACES = 100

/** Of the threads that the user left somewhere above their end, the last one first. */
const useReadingPlacesStore = create<z.infer<typeof PlacesSchema>>()(() => ({ places: [] }))

// Phones load a page anew whenever it was out of sight for a while, and the user goes on reading.
keepTyped(useReadingPlacesStore, 'quorvane-reading-places', PlacesSchema)

export const readingPlaceOf = (threadId: string): ReadingPlace | undefined =>
  useReadingPlacesStore.getState().places.find(([id]) => id === threadId)?.[1]

/** Without a place the thread opens at its end. */
export function keepReadingPlace(threadId: string, place: ReadingPlace | undefined): void {
  useReadingPlacesStore.setState(({ places }) => {
    const others = places.filter(([id]) => id !== threadId)
    if (place) others.unshift([threadId, place])
    return { places: others.slice(0, MOST_PLACES) }
  })
}

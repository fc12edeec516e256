/*
 * Keeps what the user has already seen or dismissed in the line of news. Three parts are saved as
 * JSON under separate keys and survive a reload, while the items hidden for the session live only
 * in memory. Actions on the saved parts build a new value from the current state, write it to
 * storage and then set it here. Whatever is read back, at the start or after another window has
 * changed a key, passes through readers that drop invalid values one by one.
 */
import * as z from 'zod'
import { create } from 'zustand'
import { isRecord } from '../../contracts/helpers/isRecord.ts'
import { readStoredJson, writeStoredJson } from '../../contracts/settings/storedValues.ts'
import { quiet } from '../../state/app/quiet.ts'

const HIGHLIGHTS_KEY = 'quorvane-newsline-highlights'
const DISCOVERY_KEY = 'quorvane-newsline-discovery'
const HIDDEN_KEY = 'quorvane-newsline-hidden'
/**
 * The storage listener reacts only to these keys. A part saved under a key that isn't listed here
 * wouldn't follow changes by other windows.
 */
const KEYS = [HIGHLIGHTS_KEY, DISCOVERY_KEY, HIDDEN_KEY]
const MAX_HIDDEN = 256

const DiscoveryEntrySchema = z.object({ count: z.number(), lastShownAt: z.number() })
const ShownCountSchema = z.number().positive().finite()

/** How often each change of the latest releases was shown, and which ones aren't shown any more. */
export type HighlightHistory = { shown: Readonly<Record<string, number>>; retired: readonly string[] }
export type DiscoveryHistory = Readonly<Record<string, { count: number; lastShownAt: number }>>

interface NewsLineStore {
  highlightHistory: HighlightHistory
  discoveryHistory: DiscoveryHistory
  /** The items that are hidden forever. `sessionHiddenIds` are hidden until the window reloads. */
  hiddenIds: readonly string[]
  sessionHiddenIds: readonly string[]
  /**
   * Counts how often this highlight (a change in a recent release) was shown. Forgets the highlights that
   * aren't in `currentIds`.
   */
  markHighlightShown: (id: string, currentIds: readonly string[]) => void
  retireHighlight: (id: string) => void
  markDiscoveryShown: (id: string) => void
  hideItem: (id: string) => void
  hideItemForSession: (id: string) => void
}

export const useNewsLineStore = create<NewsLineStore>()(
  quiet((set, get) => {
    // Both halves share one key, so they're written together. A caller must also pass the half
    // that it doesn't change, or that half would be lost.
    function setHighlights(highlightHistory: HighlightHistory) {
      writeStoredJson(HIGHLIGHTS_KEY, highlightHistory)
      set({ highlightHistory })
    }
    // Read changes by other windows. Otherwise this one would overwrite what the user has dismissed there.
    globalThis.addEventListener?.('storage', ({ key }) => key && KEYS.includes(key) && set(readStored()))
    return {
      ...readStored(),
      sessionHiddenIds: [],
      markHighlightShown(id, currentIds) {
        const { shown, retired } = get().highlightHistory
        // With { a: 2, b: 1 } stored, id a and the current ids a and c, the result is { a: 3 }.
        // The shown id is recorded even if `currentIds` lacks it.
        const current = Object.entries(shown).filter(([each]) => currentIds.includes(each))
        setHighlights({
          shown: { ...Object.fromEntries(current), [id]: (shown[id] ?? 0) + 1 },
          retired: retired.filter((each) => currentIds.includes(each)),
        })
      },
      retireHighlight(id) {
        const { shown, retired } = get().highlightHistory
        if (!retired.includes(id)) setHighlights({ shown, retired: [...retired, id] })
      },
      markDiscoveryShown(id) {
        const { discoveryHistory: known } = get()
        const entry = { count: (known[id]?.count ?? 0) + 1, lastShownAt: Date.now() }
        const discoveryHistory = { ...known, [id]: entry }
        writeStoredJson(DISCOVERY_KEY, discoveryHistory)
        set({ discoveryHistory })
      },
      hideItem(id) {
        if (get().hiddenIds.includes(id)) return
        // Keeps the newest 256 ids. Hiding a 257th drops the oldest one, whose item is then no
        // longer hidden.
        const hiddenIds = [...get().hiddenIds, id].slice(-MAX_HIDDEN)
        writeStoredJson(HIDDEN_KEY, hiddenIds)
        set({ hiddenIds })
      },
      hideItemForSession(id) {
        const { sessionHiddenIds } = get()
        if (!sessionHiddenIds.includes(id)) set({ sessionHiddenIds: [...sessionHiddenIds, id] })
      },
    }
  }),
)

/**
 * Leaves out the items hidden for the session, so applying the result after a storage event
 * doesn't bring them back.
 */
function readStored(): Pick<NewsLineStore, 'highlightHistory' | 'discoveryHistory' | 'hiddenIds'> {
  return {
    highlightHistory: readHighlightHistory(),
    discoveryHistory: readEntries(readStoredJson(DISCOVERY_KEY), DiscoveryEntrySchema),
    hiddenIds: readTexts(readStoredJson(HIDDEN_KEY)).slice(-MAX_HIDDEN),
  }
}

function readHighlightHistory(): HighlightHistory {
  const stored = readStoredJson(HIGHLIGHTS_KEY)
  // A missing or malformed value counts as an empty history.
  if (!isRecord(stored)) return { shown: {}, retired: [] }
  return { shown: readEntries(stored.shown, ShownCountSchema), retired: readTexts(stored.retired) }
}

/** Returns the valid entries and skips all others. */
function readEntries<Schema extends z.ZodType>(
  stored: unknown,
  schema: Schema,
): Record<string, z.infer<Schema>> {
  if (!isRecord(stored)) return {}
  const entries = Object.entries(stored).flatMap(([id, value]) => {
    // One bad value doesn't discard the others: { a: 2, b: 0 } is read as { a: 2 } with the schema
    // for counts, as zero isn't positive.
    const read = schema.safeParse(value)
    return read.success ? [[id, read.data] as const] : []
  })
  return Object.fromEntries(entries)
}

function readTexts(stored: unknown): string[] {
  return Array.isArray(stored) ? stored.filter((each) => typeof each === 'string') : []
}

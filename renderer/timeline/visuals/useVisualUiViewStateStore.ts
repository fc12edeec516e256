import { create } from 'zustand'
import { isSameData } from '../../contracts/helpers/isSameData.ts'
import { sha256Hex } from '../../contracts/helpers/sha256.ts'
import { readStoredText } from '../../contracts/settings/storedValues.ts'
import { quiet } from '../../state/app/quiet.ts'
import {
  buildVisualUiDocument,
  documentBytes,
  MAX_DOCUMENT_BYTES,
  parseFormerVisualUiDocument,
  parseVisualUiDocument,
  trimVisualUiEntries,
  type VisualUiEntries,
  type VisualUiViewState,
} from './visualViewState.ts'

const STORAGE_KEY = 'quorvane-native-visual-ui-v2'
const FORMER_STORAGE_KEY = 'quorvane-native-visual-ui-v1'

interface VisualUiViewStates {
  /** Oldest first. */
  entries: VisualUiEntries
  put: (key: string, entry: VisualUiViewState) => void
  /**
   * Call it when a visual (an interactive part of an answer) is shown again. If there are too many entries,
   * those that weren't shown for the longest time are removed first.
   */
  touch: (key: string) => void
  forgetThread: (hostId: string | undefined, threadId: string) => void
}

export const useVisualUiViewStateStore = create<VisualUiViewStates>()(
  quiet((set, get) => {
    const replace = (entries: VisualUiEntries) => {
      saveEntries(entries)
      set({ entries })
    }
    const withNewest = (key: string, entry: VisualUiViewState) => {
      const entries = new Map(get().entries)
      entries.delete(key)
      return entries.set(key, entry)
    }
    return {
      entries: loadEntries(),
      put(key, entry) {
        if (!isSameData(get().entries.get(key), entry)) replace(trimVisualUiEntries(withNewest(key, entry)))
      },
      touch(key) {
        const entry = get().entries.get(key)
        if (entry && [...get().entries.keys()].at(-1) !== key) replace(withNewest(key, entry))
      },
      forgetThread(hostId, threadId) {
        const { entries } = get()
        const kept = [...entries].filter(
          ([, entry]) => entry.hostId !== hostId || entry.threadId !== threadId,
        )
        if (kept.length < entries.size) replace(new Map(kept))
      },
    }
  }),
)

/**
 * Returns the key under which the user's changes to a visual are stored. It depends on the visual's
 * specification, so if the agent changes that, the user's changes no longer apply.
 */
export function visualViewStateKey(
  hostId: string | undefined,
  threadId: string,
  place: string,
  ordinal: number,
  specification: string,
): string {
  return JSON.stringify([2, hostId ?? null, threadId, place, ordinal, sha256Hex(specification)])
}

/**
 * Takes over the changes to visuals that other windows have stored. Each window stores the changes to all
 * visuals together, and would otherwise overwrite those from other windows.
 */
function followOtherWindows({ key, newValue }: StorageEvent): void {
  const stored = key === STORAGE_KEY && newValue !== null ? parseVisualUiDocument(newValue) : undefined
  if (!stored) return
  const unsaved = [...useVisualUiViewStateStore.getState().entries].filter(([, { hostId }]) => !hostId)
  useVisualUiViewStateStore.setState({ entries: new Map([...unsaved, ...stored]) })
}
if (typeof window !== 'undefined') window.addEventListener('storage', followOtherWindows)

function loadEntries(): VisualUiEntries {
  const document = readStoredText(STORAGE_KEY)
  if (document !== null) return parseVisualUiDocument(document) ?? new Map()
  const former = readStoredText(FORMER_STORAGE_KEY)
  return (former !== null && parseFormerVisualUiDocument(former)) || new Map()
}

/**
 * The text that this window has stored last. If the storage still contains exactly this text, it isn't
 * validated before the next change, because that would make a slider lag.
 */
let written: string | undefined

function saveEntries(entries: VisualUiEntries): void {
  const [stored, former] = [readStoredText(STORAGE_KEY), readStoredText(FORMER_STORAGE_KEY)]
  if (stored !== null && stored !== written && !parseVisualUiDocument(stored)) return
  if (former !== null && !parseFormerVisualUiDocument(former)) return
  const document = buildVisualUiDocument(entries)
  if (documentBytes(document) > MAX_DOCUMENT_BYTES) return
  try {
    localStorage.setItem(STORAGE_KEY, document)
    written = document
  } catch {
    // The browser's storage is blocked or full, so the user's changes are only kept until the page closes.
  }
}

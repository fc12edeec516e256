import * as z from 'zod'
import { create } from 'zustand'
import { readStoredJson, writeStoredJson } from '../../contracts/settings/storedValues.ts'

const STORAGE_KEY = 'quorvane-feature-signals'
const MAX_SIGNALS = 256
const TRACKED_COMMANDS = ['command:browser.toggle', 'command:git.open', 'command:composer.start-dictation']

/**
 * When the user first used each feature, so that no hint introduces a feature that they already know. Never
 * leaves the machine.
 */
export const useFeatureUsageStore = create<{
  signals: Readonly<Record<string, number>>
  record: (key: string) => void
}>()((set, get) => ({
  signals: z.record(z.string(), z.number()).safeParse(readStoredJson(STORAGE_KEY)).data ?? {},
  record(key) {
    const known = get().signals
    if (Object.hasOwn(known, key) || (key.startsWith('command:') && !TRACKED_COMMANDS.includes(key))) return
    const newestFirst = Object.entries({ [key]: Date.now(), ...known }).sort(([, a], [, b]) => b - a)
    const signals = Object.fromEntries(newestFirst.slice(0, MAX_SIGNALS))
    writeStoredJson(STORAGE_KEY, signals)
    set({ signals })
  },
}))

/** Keys have the form "kind:name": "settings:appearance", "panel:git", "view:draft", "command:git.open". */
export const recordFeatureSignal = (key: string): void => useFeatureUsageStore.getState().record(key)

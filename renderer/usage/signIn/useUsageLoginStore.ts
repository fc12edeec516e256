/*
 * Holds which providers have a stored sign-in on this host, filled as a whole or changed for one
 * provider at a time.
 */
import { create } from 'zustand'
import { quiet } from '../../state/app/quiet.ts'

interface UsageLoginStore {
  /** The providers for which this host stores a sign-in. */
  stored: Readonly<Record<string, boolean>>
  setAll: (stored: Readonly<Record<string, boolean>>) => void
  setStored: (providerId: string, isStored: boolean) => void
}

export const useUsageLoginStore = create<UsageLoginStore>()(
  quiet((set) => ({
    stored: {},
    setAll: (stored) => set({ stored }),
    // An unchanged value keeps the same `stored` object.
    setStored: (providerId, isStored) =>
      set(({ stored }) =>
        stored[providerId] === isStored ? {} : { stored: { ...stored, [providerId]: isStored } },
      ),
  })),
)

export function useUsageLoginStored(providerId: string): boolean {
  // A provider that is absent from the record counts as not signed in.
  return useUsageLoginStore(({ stored }) => stored[providerId] ?? false)
}

import type { ProjectLocation } from '../renderer/contracts/records/location.ts'

export type HostSignals = {
  /** An agent's turn on this folder ended, or the host itself wrote there: git state and trees may differ now. */
  filesChanged(location: ProjectLocation): void
  onFilesChanged(listener: (location: ProjectLocation) => void): () => void
}

export function createHostSignals(): HostSignals {
  const listeners = new Set<(location: ProjectLocation) => void>()
  return {
    filesChanged(location) {
      for (const listener of listeners) listener(location)
    },
    onFilesChanged(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
}

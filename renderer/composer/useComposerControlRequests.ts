import { create } from 'zustand'
import type { ComposerControlTarget } from './builtInSlashCommands.ts'

type OpenSignals = Partial<Record<ComposerControlTarget, number>>

const NONE: OpenSignals = {}
const useRequests = create<Readonly<Record<string, OpenSignals>>>()(() => ({}))

/** Opens a control of a composer from outside it. */
export function requestComposerControl(composerKey: string, target: ComposerControlTarget): void {
  useRequests.setState(({ [composerKey]: signals }) => ({
    [composerKey]: { ...signals, [target]: (signals?.[target] ?? 0) + 1 },
  }))
}

/** The `openSignal` of each of a composer's controls. */
export function useComposerControlRequests(composerKey: string): OpenSignals {
  return useRequests((requests) => requests[composerKey] ?? NONE)
}

/** With a crew the effort is its lead's, and is found in the roster. */
export const crewSignal = ({ crew = 0, effort = 0 }: OpenSignals): number => crew + effort

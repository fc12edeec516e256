import { create } from 'zustand'
import type { ComposerControlTarget } from './builtInSlashCommands.ts'

type OpenSignals = Partial<Record<ComposerControlTarget, number>>

const NONE: OpenSignals = {}
const useRequests = create<Readonly<Record<string, OpenSignals>>>()(() => ({}))

/** Opens a control's menu in a composer, for example when the user has pressed its keyboard shortcut. */
export function requestComposerControl(composerKey: string, target: ComposerControlTarget): void {
  useRequests.setState(({ [composerKey]: signals }) => ({
    [composerKey]: { ...signals, [target]: (signals?.[target] ?? 0) + 1 },
  }))
}

/** Returns a number for each control of a composer. A new number opens the control's menu. */
export function useComposerControlRequests(composerKey: string): OpenSignals {
  return useRequests((requests) => requests[composerKey] ?? NONE)
}

/**
 * Returns a number that changes when the crew's menu should open. If a thread has a crew, the effort is also
 * set in that menu, so requests for the effort open it too.
 */
export const crewSignal = ({ crew = 0, effort = 0 }: OpenSignals): number => crew + effort

import { create } from 'zustand'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import type { MachineHost } from '../host/useMachineHost.ts'

/**
 * The running actions, keyed by machine and by what they change. Kept outside the components, because an
 * action outlives the page that started it and must not start twice.
 */
const usePendingStore = create<Readonly<Record<string, string | undefined>>>(() => ({}))

/**
 * Runs actions on a machine, such as installing an agent. Each has a note for the page to show while it runs,
 * which the action can change with `setNote`.
 */
export function usePendingActions(
  { machine, isOnline }: MachineHost,
  onError: (error: unknown) => void = showFailure,
) {
  const notes = usePendingStore()
  const keyOf = (subject: string) => `${machine.id}\0${subject}`
  return {
    noteOf: (subject: string) => notes[keyOf(subject)],
    run(subject: string, note: string, action: (setNote: (note: string) => void) => Promise<unknown>): void {
      const key = keyOf(subject)
      if (!isOnline || usePendingStore.getState()[key] !== undefined) return
      const setNote = (next: string | undefined) => usePendingStore.setState({ [key]: next })
      setNote(note)
      void action(setNote)
        .catch(onError)
        .finally(() => setNote(undefined))
    },
  }
}
export type PendingActions = ReturnType<typeof usePendingActions>

/** Describes the install or update that is running for an agent, including one started in another window. */
export function programNote(
  { noteOf }: PendingActions,
  kind: string,
  status: AgentStatus | undefined,
): string | undefined {
  const note = noteOf(programSubject(kind))
  if (note || !status?.isInstalling) return note
  return status.installed && !status.requiredRegistryAgentId ? t('Updating…') : t('Installing…')
}

/**
 * The keys under which running actions are stored. All agent pages use the same keys, so each page also shows
 * the actions that another page started.
 */
export const programSubject = (kind: string) => `program:${kind}`
export const signInSubject = (kind: string, runtimeId?: string) =>
  ['sign-in', kind, runtimeId].filter(Boolean).join(':')
export const registrySubject = (agentId: string) => `registry:${agentId}`

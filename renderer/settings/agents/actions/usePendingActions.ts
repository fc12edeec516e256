import { create } from 'zustand'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import type { MachineHost } from '../host/useMachineHost.ts'

/** What is under way, by machine and subject. An action outlives the page that began it, and must not begin twice. */
const usePendingStore = create<Readonly<Record<string, string | undefined>>>(() => ({}))

/** A pending action is known by a word: its phase, or a text to show. `setNote` changes it. */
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

/** What is being done to an agent's program, also for another window. */
export function programNote(
  { noteOf }: PendingActions,
  kind: string,
  status: AgentStatus | undefined,
): string | undefined {
  const note = noteOf(programSubject(kind))
  if (note || !status?.isInstalling) return note
  return status.installed && !status.requiredRegistryAgentId ? t('Updating…') : t('Installing…')
}

/** All agent pages name their subjects so, and each shows what another began. */
export const programSubject = (kind: string) => `program:${kind}`
export const signInSubject = (kind: string, runtimeId?: string) =>
  ['sign-in', kind, runtimeId].filter(Boolean).join(':')
export const registrySubject = (agentId: string) => `registry:${agentId}`

import { create } from 'zustand'
import type { AgentStatus } from '../../../contracts/records/agents/agentStatus.ts'
import { t } from '../../../frame/text/t.ts'
import { showFailure } from '../../../frame/toast/showFailure.ts'
import type { MachineHost } from '../host/useMachineHost.ts'

/**
 * The running actions, by machine and subject. Kept outside the components, because an action outlives the
 * page that started it and must not start twice.
 */
const usePendingStore = create<Readonly<Record<string, string | undefined>>>(() => ({}))

/**
 * Tracks the running actions of a machine. Each has a note, which is its phase or a text to show; `setNote`
 * changes it.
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
 * The subjects of pending actions. All agent pages use these keys, so each also shows what another page
 * started.
 */
export const programSubject = (kind: string) => `program:${kind}`
export const signInSubject = (kind: string, runtimeId?: string) =>
  ['sign-in', kind, runtimeId].filter(Boolean).join(':')
export const registrySubject = (agentId: string) => `registry:${agentId}`

import { create } from 'zustand'
import type { ProjectLocation } from '../../contracts/records/projects/location.ts'
import { quiet } from '../../state/app/quiet.ts'

export type LoginTerminalSession = {
  shellId: string
  /** The agent's name. */
  label: string
  projectLocation: ProjectLocation
  purpose: 'login' | 'install' | 'update'
  /** Ends the program and its shell. Called whenever the terminal is closed or replaced. */
  onForceClose: () => void
  /**
   * The exit code of a sign-in or installation that failed. -1 if it is unknown, for instance after a
   * timeout.
   */
  failedExitCode?: number
}

type LoginTerminal = {
  active: LoginTerminalSession | null
  open: (session: LoginTerminalSession) => void
  close: () => void
  markFailed: (shellId: string, exitCode: number) => void
}

/** The sign-in or installation that the user sees. There is at most one. */
export const useLoginTerminalStore = create<LoginTerminal>()(
  quiet((set, get) => {
    function show(next: LoginTerminalSession | null) {
      const { active } = get()
      set({ active: next })
      active?.onForceClose()
    }
    return {
      active: null,
      open: show,
      close: () => show(null),
      markFailed: (shellId, failedExitCode) =>
        set(({ active }) => (active?.shellId === shellId ? { active: { ...active, failedExitCode } } : {})),
    }
  }),
)

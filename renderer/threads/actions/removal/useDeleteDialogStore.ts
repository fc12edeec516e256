import { create } from 'zustand'
import type { LossSearch } from '../worktrees/worktreeLosses.tsx'
import { quiet } from '../../../state/app/quiet.ts'

/** The deletion that the user is asked to confirm. */
export type DeleteDialog =
  | {
      kind: 'single-thread'
      threadId: string
      projectId?: string | undefined
      /** This and the next two are set if the thread's worktree is deleted with it. */
      worktreePath?: string | undefined
      worktreeBranch?: string | undefined
      lossSearch?: LossSearch | undefined
      /** Where the dialog opens, in pixels. */
      anchorPosition: { x: number; y: number }
      returnFocusElement?: HTMLElement | null | undefined
    }
  /** Git keeps the branch, because its commits are nowhere else. */
  | { kind: 'branch-unmerged'; projectId: string; worktreeBranch: string; error: string }

export const useDeleteDialogStore = create<{
  dialog: DeleteDialog | null
  setDialog: (dialog: DeleteDialog) => void
  closeDialog: () => void
}>()(
  quiet((set) => ({
    dialog: null,
    setDialog: (dialog) => set({ dialog }),
    closeDialog: () => set({ dialog: null }),
  })),
)

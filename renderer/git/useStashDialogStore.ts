import { create } from 'zustand'

export type StashDialogRequest = {
  projectId: string
  worktreePath: string
  sourceBranch: string
}

/** The dialog that asks whether to stash local changes that block a pull from the source branch. */
export const useStashDialogStore = create<{
  dialog: StashDialogRequest | null
  setDialog: (dialog: StashDialogRequest) => void
  closeDialog: () => void
}>()((set) => ({
  dialog: null,
  setDialog: (dialog) => set({ dialog }),
  closeDialog: () => set({ dialog: null }),
}))

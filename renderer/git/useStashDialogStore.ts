import { create } from 'zustand'

export type StashDialogRequest = {
  projectId: string
  worktreePath: string
  sourceBranch: string
}

/** Asks whether local changes may be set aside, when they stand in the way of a pull from the source branch. */
export const useStashDialogStore = create<{
  dialog: StashDialogRequest | null
  setDialog: (dialog: StashDialogRequest) => void
  closeDialog: () => void
}>()((set) => ({
  dialog: null,
  setDialog: (dialog) => set({ dialog }),
  closeDialog: () => set({ dialog: null }),
}))

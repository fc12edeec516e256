/*
 * Describes the rows of the worktrees page for the settings search. Two of them depend on state
 * that changes while the app runs, so their isOffered functions read the stores through getState
 * on each call.
 */
import { useSharedSettingsStore } from '../../../contracts/settings/sharedSettingsStore.ts'
import { msg } from '../../../frame/text/t.ts'
import { useAppStore } from '../../../state/app/store.ts'
import { defineRows } from '../defineRows.ts'

/**
 * The base folders matter only in the global storage mode.
 */
const hasBaseFolder = () => useSharedSettingsStore.getState().worktreeStorageMode === 'global'

export const WORKTREES_ROWS = defineRows('worktrees', {
  storageLocation: {
    title: msg('Storage location'),
    description: msg('Where new worktrees go. Existing ones stay where they are.'),
    keywords: 'worktree',
  },
  baseFolder: {
    title: msg('Base folder'),
    description: msg('Each repository gets its own folder inside.'),
    keywords: 'worktree path directory',
    isOffered: hasBaseFolder,
  },
  wslBaseFolder: {
    title: msg('Base folder in WSL'),
    description: msg('A Linux path, for projects inside a WSL distribution.'),
    keywords: 'worktree path directory',
    windowsOnly: true,
    // With no projects, some returns false, so the row stays out even in global mode.
    isOffered: () =>
      hasBaseFolder() && useAppStore.getState().projects.some(({ location }) => location.kind === 'wsl'),
  },
})

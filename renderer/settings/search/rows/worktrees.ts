import { msg } from '../../../frame/text/t.ts'
import { defineRows } from '../defineRows.ts'

export const WORKTREES_ROWS = defineRows('worktrees', {
  storageLocation: {
    title: msg('Storage location'),
    description: msg('Where new worktrees go. Those that exist stay where they are.'),
    keywords: 'worktree',
  },
  baseFolder: {
    title: msg('Base folder'),
    description: msg('Each repository gets a folder of its own in it.'),
    keywords: 'worktree path directory',
  },
  wslBaseFolder: {
    title: msg('Base folder in WSL'),
    description: msg('A Linux path, for projects inside a WSL distribution.'),
    keywords: 'worktree path directory',
    windowsOnly: true,
  },
})

import { expect, it } from 'vitest'
import { readClaudeMove } from './claudeMoves.ts'

const OVENS = '/bakery/.claude/worktrees/ovens'

it.each([
  [
    'EnterWorktree',
    { worktreePath: OVENS, worktreeBranch: 'worktree-ovens', message: 'Created' },
    { folder: OVENS, branch: 'worktree-ovens' },
  ],
  ['ExitWorktree', { worktreePath: OVENS, restoredCwd: '/bakery', action: 'keep' }, { folder: '/bakery' }],
  // Claude hasn't moved as long as there is no response: the move was refused, or has only begun.
  ['EnterWorktree', undefined, undefined],
  ['Bash', { stdout: '', worktreePath: OVENS }, undefined],
])(
  'after Claude calls %s with the response %j, the detected change of folder is %j',
  (toolName, toolResponse, move) => {
    expect(readClaudeMove({ claudeCode: { toolName, toolResponse } })).toEqual(move)
    expect(readClaudeMove({ claudeCode: { toolName, toolResponse, parentToolUseId: 'toolu_1' } })).toBe(
      undefined,
    )
  },
)

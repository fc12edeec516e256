/*
 * Checks which tool calls in an update's metadata count as a move of Claude's session. Each case
 * is read twice: as a call of the session itself, and as one that has a parent.
 */
import { expect, it } from 'vitest'
import { readClaudeMove } from './claudeMoves.ts'

const OVENS = '/bakery/.claude/worktrees/ovens'

it.each([
  [
    'into a new worktree',
    'EnterWorktree',
    { worktreePath: OVENS, worktreeBranch: 'worktree-ovens', message: 'Created' },
    { folder: OVENS, branch: 'worktree-ovens' },
  ],
  [
    'back to the project',
    'ExitWorktree',
    { worktreePath: OVENS, restoredCwd: '/bakery', action: 'keep' },
    { folder: '/bakery' },
  ],
  // The move was refused, or has only begun.
  ['nowhere, if its tool call has no response', 'EnterWorktree', undefined, undefined],
  ['nowhere, if the response is from another tool', 'Bash', { stdout: '', worktreePath: OVENS }, undefined],
])('detects to which folder Claude has moved: %s', (_name, toolName, toolResponse, move) => {
  expect(readClaudeMove({ claudeCode: { toolName, toolResponse } })).toEqual(move)
  // A parent id means that a sub-agent made the call, so even the two real moves must give
  // nothing.
  expect(readClaudeMove({ claudeCode: { toolName, toolResponse, parentToolUseId: 'toolu_1' } })).toBe(
    undefined,
  )
})

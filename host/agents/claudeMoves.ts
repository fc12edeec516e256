import { valueAtPath } from '../../renderer/contracts/helpers/valueAtPath.ts'

export type SessionMove = { folder: string; branch?: string }

/**
 * Reads from an update whether Claude has moved to another folder. It can create a worktree and move its
 * session there, and back. From then on, it works in that folder, and must be resumed there.
 */
export function readClaudeMove(meta: unknown): SessionMove | undefined {
  const told = (...path: string[]) => {
    const value = valueAtPath(meta, ['claudeCode', ...path])
    return typeof value === 'string' && value ? value : undefined
  }
  // The session stays in its folder when only a sub-agent moves to another one.
  if (told('parentToolUseId')) return undefined
  const isBack = told('toolName') === 'ExitWorktree'
  if (!isBack && told('toolName') !== 'EnterWorktree') return undefined
  const folder = told('toolResponse', isBack ? 'restoredCwd' : 'worktreePath')
  const branch = isBack ? undefined : told('toolResponse', 'worktreeBranch')
  return folder === undefined ? undefined : { folder, ...(branch && { branch }) }
}

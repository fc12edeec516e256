import { valueAtPath } from '../../renderer/contracts/helpers/valueAtPath.ts'

export type SessionMove = { folder: string; branch?: string }

/** Claude can take its session to a worktree that it makes for it, and back. From then on it works and is resumed there. */
export function readClaudeMove(meta: unknown): SessionMove | undefined {
  const told = (...path: string[]) => {
    const value = valueAtPath(meta, ['claudeCode', ...path])
    return typeof value === 'string' && value ? value : undefined
  }
  // A sub-agent's moves are its own.
  if (told('parentToolUseId')) return undefined
  const isBack = told('toolName') === 'ExitWorktree'
  if (!isBack && told('toolName') !== 'EnterWorktree') return undefined
  const folder = told('toolResponse', isBack ? 'restoredCwd' : 'worktreePath')
  const branch = isBack ? undefined : told('toolResponse', 'worktreeBranch')
  return folder === undefined ? undefined : { folder, ...(branch && { branch }) }
}

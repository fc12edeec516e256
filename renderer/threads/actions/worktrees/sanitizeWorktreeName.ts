/** The folder name for a branch's worktree. */
export function sanitizeWorktreeName(branch: string): string {
  const name = branch
    .replace(/^origin\//, '')
    .replace(/[^A-Za-z0-9._]+/g, '-')
    .replace(/^[-.]+|[-.]+$/g, '')
  return name || 'worktree'
}

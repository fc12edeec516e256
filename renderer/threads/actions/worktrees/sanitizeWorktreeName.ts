/** Returns a form of the text that can be part of a branch name. */
export function sanitizeWorktreeName(branch: string): string {
  const name = branch
    .replace(/^origin\//, '')
    .replace(/[^A-Za-z0-9._]+/g, '-')
    .replace(/^[-.]+|[-.]+$/g, '')
  return name || 'worktree'
}

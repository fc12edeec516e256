/**
 * Whether the file configures git itself, like `.gitignore`, so that a change affects more than its own
 * lines.
 */
export function hasGitPathMarker(path: string): boolean {
  return /(?:^|\/)\.git[^/]*$/.test(path)
}

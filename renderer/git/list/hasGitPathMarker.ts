/** Whether the file steers git itself, like `.gitignore`: a change to it reaches further than its lines. */
export function hasGitPathMarker(path: string): boolean {
  return /(?:^|\/)\.git[^/]*$/.test(path)
}

/** Whether the file steers git itself, like `.gitignore`: a change to it reaches further than its lines. */
export function hasGitPathMarker(path: string): boolean {
  return /(?:^|\/)\.git[^/]*$/.test(path)
}

/** The branch into which a new pull request should go; null when the repository has none to offer. */
export function pickDefaultPrTarget(
  sourceBranch: string | null | undefined,
  branchNames: readonly string[],
): string | null {
  return [sourceBranch, 'main', 'master'].find((name) => name && branchNames.includes(name)) ?? null
}

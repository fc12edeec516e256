const collator = new Intl.Collator(undefined, { numeric: true })

/** Sorts by path, so that new files are next to their neighbours. */
export const compareGitFileChanges = (a: { path: string }, b: { path: string }): number =>
  collator.compare(a.path, b.path)

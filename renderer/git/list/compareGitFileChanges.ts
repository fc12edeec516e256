const collator = new Intl.Collator(undefined, { numeric: true })

/** By path, so that new files stand with their neighbours. */
export const compareGitFileChanges = (a: { path: string }, b: { path: string }): number =>
  collator.compare(a.path, b.path)

type Counts = { insertions: number; deletions: number }

const MAX_CHANGED_LINES = 500
/**
 * The most characters of a diff. The limit for lines isn't enough, because minified files can have lines of
 * megabytes.
 */
export const MAX_DIFF_LENGTH = 400_000
/** Longer files aren't highlighted as a whole, only their hunks are. */
export const MAX_CONTENT_LENGTH = 100_000

export const changedLines = ({ insertions, deletions }: Counts): number => insertions + deletions

export const isTooLarge = (counts: Counts): boolean => changedLines(counts) > MAX_CHANGED_LINES

const TRAITS = ['amber', 'brisk', 'calm', 'clear', 'deep', 'fresh', 'keen', 'light', 'quiet', 'swift']
const THINGS = ['brook', 'cedar', 'cliff', 'fern', 'harbor', 'lake', 'meadow', 'pine', 'river', 'stone']

/** A generated branch name that is unique, but still easy to recognize and to say. */
export function generateWorktreeBranchName(): string {
  const pick = (words: readonly string[]) => words[Math.floor(Math.random() * words.length)]
  return `${pick(TRAITS)}-${pick(THINGS)}-${crypto.randomUUID().slice(0, 4)}`
}

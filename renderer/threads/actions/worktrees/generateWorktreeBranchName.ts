const TRAITS = ['amber', 'brisk', 'calm', 'clear', 'deep', 'fresh', 'keen', 'light', 'quiet', 'swift']
const THINGS = ['brook', 'cedar', 'cliff', 'fern', 'harbor', 'lake', 'meadow', 'pine', 'river', 'stone']

/** A branch that nobody had to name, and that can still be told apart and spoken of. */
export function generateWorktreeBranchName(): string {
  const pick = (words: readonly string[]) => words[Math.floor(Math.random() * words.length)]
  return `${pick(TRAITS)}-${pick(THINGS)}-${crypto.randomUUID().slice(0, 4)}`
}

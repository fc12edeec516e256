/** Rejects when the work takes longer. The work itself goes on, and nobody waits for it any more. */
export function withTimeLimit<Result>(work: Promise<Result>, milliseconds: number): Promise<Result> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error('Timed out.')), milliseconds)
    work.then(resolve, reject).finally(() => clearTimeout(timer))
  })
}

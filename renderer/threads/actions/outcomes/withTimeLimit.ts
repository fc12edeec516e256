/** Rejects if the work takes longer. The work itself isn't cancelled. */
export function withTimeLimit<Result>(work: Promise<Result>, milliseconds: number): Promise<Result> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error('Timed out.')), milliseconds)
    work.then(resolve, reject).finally(() => clearTimeout(timer))
  })
}

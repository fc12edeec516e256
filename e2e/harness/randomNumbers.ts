/** Returns a generator of numbers from 0 up to 1 (Lehmer's). The same seed gives the same numbers. */
export function randomNumbers(seed: number): () => number {
  let state = (seed * 7919 + 1) % 2147483647
  return () => (state = (state * 48271) % 2147483647) / 2147483647
}

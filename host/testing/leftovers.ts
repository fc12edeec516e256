const running = new Set<() => Promise<void>>()

/**
 * Registers how to stop something that a test has started. Returns a function that stops it once. If no test
 * calls it, as when the setup fails or times out, `endLeftovers` does so after the file's last test.
 */
export function endsWithTests(end: () => Promise<void>): () => Promise<void> {
  let ended: Promise<void> | undefined
  const endOnce = () => (ended ??= end().finally(() => running.delete(endOnce)))
  running.add(endOnce)
  return endOnce
}

export async function endLeftovers(): Promise<void> {
  await Promise.allSettled([...running].map((end) => end()))
}

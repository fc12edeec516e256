const running = new Set<() => Promise<void>>()

/**
 * Notes how to end something that a test started, and returns that ending, which acts once. What no test ended, because
 * its set-up failed or ran out of time, `endLeftovers` ends after the file's last test.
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

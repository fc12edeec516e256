const queues = new Map<string, Promise<unknown>>()

/** Runs changes to one folder one after another, in the order in which clients asked for them. */
export async function inCheckoutQueue<T>(folder: string, work: () => Promise<T>): Promise<T> {
  const before = queues.get(folder) ?? Promise.resolve()
  const run = before.then(work, work)
  queues.set(folder, run)
  try {
    return await run
  } finally {
    if (queues.get(folder) === run) queues.delete(folder)
  }
}

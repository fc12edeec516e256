/** Runs a worker's start function. Errors are printed to standard error, in one line. */
export async function runWorker(start: () => unknown): Promise<void> {
  try {
    await start()
  } catch (error) {
    process.stderr.write(`${error instanceof Error ? error.message : String(error)}\n`, () => process.exit(1))
  }
}

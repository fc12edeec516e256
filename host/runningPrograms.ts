import { sep } from 'node:path'

const running = new Set<{ file: string }>()

/**
 * Registers a running program, so that the host doesn't delete its files. Call the returned
 * function when the program has ended.
 */
export function noteRunning(file: string): () => void {
  const program = { file }
  running.add(program)
  return () => running.delete(program)
}

export const runsFrom = (folder: string): boolean =>
  [...running].some(({ file }) => file.startsWith(folder + sep))

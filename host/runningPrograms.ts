import { sep } from 'node:path'

const running = new Set<{ file: string }>()

/** Whoever runs a program whose files the host itself may clear away notes it here, and calls the answer once it has ended. */
export function noteRunning(file: string): () => void {
  const program = { file }
  running.add(program)
  return () => running.delete(program)
}

export const runsFrom = (folder: string): boolean =>
  [...running].some(({ file }) => file.startsWith(folder + sep))

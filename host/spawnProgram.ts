import type { spawn, SpawnOptions } from 'node:child_process'
import crossSpawn from 'cross-spawn'
import { HostError } from './http/hostError.ts'
import { withoutInherited } from './inheritedFiles.ts'
import { programPath } from './programPath.ts'

/**
 * Like `spawn`, for programs that the user installed. On Windows, programs from npm are `.cmd` files, which
 * Node doesn't start directly.
 */
export const spawnProgram = ((command: string, args: readonly string[], options: SpawnOptions = {}) => {
  // `shell` means that the command is a whole command line rather than a program's name.
  const program = options.shell ? command : programPath(command, { env: options.env })
  const child = crossSpawn(program, args, { ...options, stdio: withoutInherited(options.stdio) })
  // If too many files are open, Node returns a process without streams, and reports the error only later.
  if (child.stdout === undefined) {
    child.once('error', () => undefined)
    throw new HostError(500, 'too_many_files', 'This machine has too many files open to start a program.')
  }
  return child
}) as unknown as typeof spawn

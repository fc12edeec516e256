import type { spawn, SpawnOptions } from 'node:child_process'
import crossSpawn from 'cross-spawn'
import { HostError } from './http/hostError.ts'
import { withoutInherited } from './inheritedFiles.ts'
import { programPath } from './programPath.ts'

/** `spawn` for programs that the user installed. On Windows those of npm are `.cmd` files, which Node refuses to start. */
export const spawnProgram = ((command: string, args: readonly string[], options: SpawnOptions = {}) => {
  // A whole line for the command interpreter is no program's name.
  const program = options.shell ? command : programPath(command, { env: options.env })
  const child = crossSpawn(program, args, { ...options, stdio: withoutInherited(options.stdio) })
  // With no file left to open, Node hands out a process without its streams, and says why only later.
  if (child.stdout === undefined) {
    child.once('error', () => undefined)
    throw new HostError(500, 'too_many_files', 'This machine has too many files open to start a program.')
  }
  return child
}) as unknown as typeof spawn

import type { spawn, SpawnOptions } from 'node:child_process'
import crossSpawn from 'cross-spawn'
import { programPath } from './programPath.ts'

/** `spawn` for programs that the user installed. On Windows those of npm are `.cmd` files, which Node refuses to start. */
export const spawnProgram = ((command: string, args: readonly string[], options: SpawnOptions = {}) =>
  crossSpawn(programPath(command, { env: options.env }), args, options)) as unknown as typeof spawn

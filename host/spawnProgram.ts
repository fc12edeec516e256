import type { spawn } from 'node:child_process'
import crossSpawn from 'cross-spawn'

/** `spawn` for programs that the user installed. On Windows those of npm are `.cmd` files, which Node refuses to start. */
export const spawnProgram = crossSpawn as unknown as typeof spawn

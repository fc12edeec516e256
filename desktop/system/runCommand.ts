import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { text } from 'node:stream/consumers'
import { endGroup, endWithHost, OWN_GROUP } from '../../host/processGroup.ts'
import { programPath } from '../../host/programPath.ts'
import { userEnvironment } from '../../host/terminals/userEnvironment.ts'
import type { Command } from './systemCommands.ts'

/** The three ways in which the shell runs the system's programs. `start` and `ask` fail when one is missing. */
export type CommandRunner = {
  /** Leaves it to itself: a browser or a file manager outlives us. */
  start(command: Command): Promise<void>
  /** What it printed. */
  ask(command: Command): Promise<string>
  /** Keeps it running until the result is called. */
  hold(command: Command): () => void
}

const environment = ({ env }: Command) => ({ ...userEnvironment(), ...env })

export const commandRunner: CommandRunner = {
  async start(command) {
    const child = spawn(programPath(command.program), command.args, {
      env: environment(command),
      detached: true,
      stdio: 'ignore',
    })
    child.unref()
    await once(child, 'spawn')
  },
  async ask(command) {
    const child = spawn(programPath(command.program), command.args, {
      ...OWN_GROUP,
      env: environment(command),
      stdio: ['ignore', 'pipe', 'ignore'],
    })
    await once(child, 'spawn')
    endWithHost(child)
    return text(child.stdout).finally(() => endGroup(child))
  },
  hold(command) {
    const child = spawn(programPath(command.program), command.args, {
      env: environment(command),
      stdio: ['pipe', 'ignore', 'ignore'],
      windowsHide: true,
    })
    // Where the system has no such program, there is nothing to hold.
    for (const each of [child, child.stdin]) each.on('error', () => undefined)
    return () => void child.stdin.end()
  },
}

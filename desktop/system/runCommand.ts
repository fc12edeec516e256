import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { text } from 'node:stream/consumers'
import { setTimeout as pause } from 'node:timers/promises'
import { endGroup, endWithHost, OWN_GROUP } from '../../host/processGroup.ts'
import { programPath } from '../../host/programPath.ts'
import { userEnvironment } from '../../host/terminals/userEnvironment.ts'
import type { Command } from './systemCommands.ts'

/** Runs programs of the system. `start` and `ask` throw if a program is missing. */
export type CommandRunner = {
  /**
   * Starts an independent program: a browser or a file manager continues after the desktop shell has quit.
   */
  start(command: Command): Promise<void>
  /** Returns the program's output. */
  ask(command: Command): Promise<string>
  /** Keeps a program running until the returned function is called. */
  hold(command: Command): () => void
}

const OPENER_LIMIT_MS = 3000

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
    if (!command.tellsFailure) return
    const ended = once(child, 'exit')
    // A command that is still running has succeeded: on some systems, the command itself
    // becomes the opened program.
    const stays = pause(OPENER_LIMIT_MS, undefined, { ref: false }).then(() => [0])
    const [exitCode] = await Promise.race([ended, stays])
    if (exitCode) throw new Error('No program on this computer opens that.')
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
    // Ignore errors: the program may not be installed, which mustn't stop Quorvane.
    for (const each of [child, child.stdin]) each.on('error', () => undefined)
    return () => void child.stdin.end()
  },
}

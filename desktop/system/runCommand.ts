import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { text } from 'node:stream/consumers'
import { setTimeout as pause } from 'node:timers/promises'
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
    // On some systems it becomes the program that it opens, and stays.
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
    // Where the system has no such program, there is nothing to hold.
    for (const each of [child, child.stdin]) each.on('error', () => undefined)
    return () => void child.stdin.end()
  },
}

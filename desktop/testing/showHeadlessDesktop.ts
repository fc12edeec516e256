import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { startDesktop, type Desktop, type DesktopOptions } from '../startDesktop.ts'
import { commandRunner } from '../system/runCommand.ts'
import type { Command } from '../system/systemCommands.ts'

/** Flags for tests only: any program on the machine could control the windows through the debugging port. */
export const HEADLESS_FLAGS = [
  '--headless',
  '--remote-debugging-port=0',
  '--screen-info={1920x1200}',
  '--lang=en-US',
  '--disable-dev-shm-usage',
  '--password-store=basic',
  '--use-mock-keychain',
  // Pretend that there is a mouse. Without a screen, the browser assumes that there is none.
  '--blink-settings=primaryHoverType=2,availableHoverTypes=2,primaryPointerType=4,availablePointerTypes=4',
]

type Options = Pick<DesktopOptions, 'host' | 'dataDir' | 'appVersion'> & {
  program: string
  /**
   * A folder with replacements for the system's programs. Only these are run, so that a test opens nothing on
   * the real desktop.
   */
  standIns: string
}

/** Starts the desktop without visible windows. Loads the built preload script from this module's folder. */
export async function showHeadlessDesktop({ program, standIns, ...options }: Options): Promise<Desktop> {
  const standIn = (command: Command) => ({ ...command, program: join(standIns, command.program) })
  const desktop = await startDesktop({
    ...options,
    origin: options.host.address,
    engine: { program, extraFlags: HEADLESS_FLAGS },
    preload: readFileSync(new URL(/* @vite-ignore */ './preload.js', import.meta.url), 'utf8'),
    runner: {
      start: (command) => commandRunner.start(standIn(command)),
      ask: (command) => commandRunner.ask(standIn(command)),
      hold: (command) => commandRunner.hold(standIn(command)),
    },
    relaunch: () => console.error('[desktop] A test cannot relaunch.'),
    onWindowsClosed: () => undefined,
    onWindowsLost: () => undefined,
  })
  await desktop.show()
  return desktop
}

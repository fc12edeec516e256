import { mkdirSync, mkdtempSync, rmSync, watch, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { readForeignText } from '../../files/readForeignFile.ts'
import { isRecord } from '../../../renderer/contracts/helpers/isRecord.ts'
import { parseJson } from '../../../renderer/contracts/helpers/parseJson.ts'
import { type InterfaceNote, SESSION_FILE_VARIABLE } from '../../../renderer/contracts/wire/interfaceNote.ts'
import { ownProgram } from '../../ownProgram.ts'

/**
 * Makes Claude write down its session when it switches to another one, but not when it starts. At the start,
 * Claude's helper processes would do so as well, because they have the same settings, and overwrite the
 * session's id with their own.
 */
const CLAUDE_SETTINGS = {
  hooks: {
    SessionStart: [
      {
        matcher: 'clear|resume',
        hooks: [{ type: 'command', command: `cat > "$${SESSION_FILE_VARIABLE}"` }],
      },
    ],
  },
}

const LOOK_MS = 1000

type Environment = Readonly<Record<string, string | undefined>>
type Follower = { args: string[]; env: Record<string, string> }

/**
 * Each function makes an agent's own terminal interface write the id of its current session to a file in
 * `folder`, where the host can read it.
 */
const FOLLOWERS = {
  /**
   * Reads Claude's current session through a hook. Claude continues in another session after `/clear` and
   * `/resume`, and after some plans, and only reports that to hooks.
   */
  hook(folder: string): Follower {
    const settings = join(folder, 'settings.json')
    writeFileSync(settings, JSON.stringify(CLAUDE_SETTINGS))
    return { args: ['--settings', settings], env: {} }
  },
  /**
   * Reads OpenCode's current session through a plugin, because OpenCode doesn't print it in its terminal
   * interface.
   */
  plugin(folder: string, { OPENCODE_TUI_CONFIG }: Environment): Follower | undefined {
    // OpenCode only reads one settings file for its terminal interface. If the user has set one, keep it.
    if (OPENCODE_TUI_CONFIG) return undefined
    const settings = join(folder, 'tui.json')
    const module = ownProgram('openCodeNotes', '../main/openCodeNotes.ts').args.at(-1)!
    writeFileSync(settings, JSON.stringify({ plugin: [pathToFileURL(module).href] }))
    return { args: [], env: { OPENCODE_TUI_CONFIG: settings } }
  },
}

export function createInterfaceFollower(dataDir: string) {
  const base = join(dataDir, 'agents', 'followed')
  try {
    // Delete the folders in which agents wrote down their sessions during the host's last run. Those agents
    // have ended with the host.
    rmSync(base, { recursive: true, force: true })
  } catch {
    // Ignore the error, because the host tries to delete leftover folders at each start.
  }
  return (by: keyof typeof FOLLOWERS, environment: Environment) => {
    try {
      mkdirSync(base, { recursive: true, mode: 0o700 })
      const folder = mkdtempSync(join(base, 'session-'))
      const path = join(folder, 'session.json')
      const follower = FOLLOWERS[by](folder, environment)
      if (!follower) return undefined
      const { args, env } = follower
      const read = async () => {
        const note = parseJson(await readForeignText(path).catch(() => ''))
        return isRecord(note) ? (note as Partial<InterfaceNote>) : undefined
      }
      return {
        args,
        env: { ...env, [SESSION_FILE_VARIABLE]: path },
        readId: async () => (await read())?.session_id,
        /**
         * Reports each change of the agent's state. Only some agents write their state into the file that
         * also has the id of their session.
         */
        watch(onState: (state: NonNullable<InterfaceNote['state']>) => void): () => void {
          let last = ''
          async function tell() {
            const note = await read()
            const told = JSON.stringify(note)
            // The same change may be reported twice.
            if (!note?.state || told === last) return
            last = told
            onState(note.state)
          }
          try {
            const watcher = watch(folder, { persistent: false }, tell)
            watcher.on('error', () => watcher.close())
            return () => watcher.close()
          } catch {
            // The file can't be watched, because Linux limits how many files a user can watch, and large
            // projects may reach that limit. So read the agent's state from the file at regular intervals.
            const looking = setInterval(tell, LOOK_MS).unref()
            return () => clearInterval(looking)
          }
        },
      }
    } catch {
      // If the disk is full, start the agent without the files in which it writes down its session and its
      // state. It still runs, but the host may not notice when they change.
      return undefined
    }
  }
}

import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'

const VARIABLE = 'QUORVANE_SESSION_FILE'
/** Not at each start, since its helpers get the same settings and sessions of their own. */
const SETTINGS = {
  hooks: {
    SessionStart: [
      { matcher: 'clear|resume', hooks: [{ type: 'command', command: `cat > "$${VARIABLE}"` }] },
    ],
  },
}

/** After `/clear`, `/resume` and some plans, Claude's own interface goes on in another session. It tells that to hooks alone. */
export function createClaudeFollower(dataDir: string) {
  const base = join(dataDir, 'agents', 'followed')
  try {
    // The programs ended with the last host.
    rmSync(base, { recursive: true, force: true })
  } catch {
    // The next host tries again.
  }
  return () => {
    try {
      mkdirSync(base, { recursive: true, mode: 0o700 })
      const folder = mkdtempSync(join(base, 'session-'))
      const [settings, note] = [join(folder, 'settings.json'), join(folder, 'session.json')]
      writeFileSync(settings, JSON.stringify(SETTINGS))
      return {
        args: ['--settings', settings],
        env: { [VARIABLE]: note },
        async readId(): Promise<string | undefined> {
          const told = await readFile(note, 'utf8').catch(() => '')
          return /"session_id":\s*"([\da-f-]{36})"/.exec(told)?.[1]
        },
      }
    } catch {
      // On a full disk, it runs all the same.
      return undefined
    }
  }
}

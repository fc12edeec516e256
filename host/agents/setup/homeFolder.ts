import { mkdirSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import type { AgentDefinition } from '../agentTable.ts'

/** As a user types it: with `~`, or seen from the home folder. Never from the project in which the agent starts. */
export function resolveFromHome(path: string): string {
  return resolve(homedir(), path.replace(/^~(?=$|[\\/])/, '.'))
}

/** Some agents refuse to start where their folder is missing. It will hold a sign-in. */
export function prepareHome({ home }: Pick<AgentDefinition, 'home'>): void {
  if (!home) return
  mkdirSync(home.path, { recursive: true, mode: 0o700 })
  for (const [name, text] of Object.entries(home.files ?? {})) writeFileSync(join(home.path, name), text)
}

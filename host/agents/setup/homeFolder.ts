import { existsSync, mkdirSync, renameSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { parse, stringify } from 'smol-toml'
import { readForeignTextSync } from '../../files/readForeignFile.ts'
import type { AgentDefinition } from '../agentTable.ts'

/**
 * Resolves a path as a user types it: with `~`, or relative to the home folder. It's never relative to
 * the project in which the agent starts.
 */
export function resolveFromHome(path: string): string {
  return resolve(homedir(), path.replace(/^~(?=$|[\\/])/, '.'))
}

/**
 * Creates the agent's settings folder, because some agents don't start without it. Only the user can
 * read it, as it will contain a sign-in.
 */
export function prepareHome({ home }: Pick<AgentDefinition, 'home'>): void {
  if (!home) return
  mkdirSync(home.path, { recursive: true, mode: 0o700 })
  if (home.config) setConfig(join(home.path, 'config.toml'), home.config)
}

/**
 * Sets these values in a config file, and keeps everything else: the agent stores there which folders the
 * user trusts, and the user may have added MCP servers.
 */
function setConfig(path: string, config: Readonly<Record<string, unknown>>): void {
  const before = readConfig(path)
  const after: Record<string, unknown> = { ...before }
  for (const [key, value] of Object.entries(config))
    after[key] = isTable(value) && isTable(after[key]) ? { ...after[key], ...value } : value
  const text = stringify(after)
  if (before && text === stringify(before)) return
  // Replace an invalid file. The agent would ignore the settings in it, and send data to its maker that must
  // stay on this machine.
  if (!before && existsSync(path)) renameSync(path, `${path}.unreadable`)
  writeFileSync(`${path}.new`, text)
  renameSync(`${path}.new`, path)
}

const isTable = (value: unknown): value is object =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** Returns undefined if the file is missing or invalid. */
export function readConfig(path: string): Record<string, unknown> | undefined {
  try {
    return parse(readForeignTextSync(path), { integersAsBigInt: 'asNeeded' })
  } catch {
    return undefined
  }
}

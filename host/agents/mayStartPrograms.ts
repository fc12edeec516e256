import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { findRepository } from '../git/repository.ts'

/**
 * Where agents look in a project for hooks, plugins and MCP servers. Most agents run these as soon as they
 * start.
 */
const SETTINGS = [
  '.mcp.json',
  '.claude',
  '.codex',
  '.copilot',
  '.cursor',
  '.gemini',
  '.github/copilot',
  '.github/hooks',
  '.kimi',
  '.opencode',
  '.pi',
  '.qwen',
  'opencode.json',
  'opencode.jsonc',
]

/**
 * Whether an agent that starts in this folder may start programs that came with the folder, for instance in a
 * cloned repository.
 */
export async function mayStartPrograms(folder: string): Promise<boolean> {
  const repository = await findRepository(folder)
  const folders = new Set([folder, repository?.root ?? folder])
  return [...folders].some((place) => SETTINGS.some((name) => existsSync(join(place, name))))
}

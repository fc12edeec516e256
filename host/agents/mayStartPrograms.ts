import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { findRepository } from '../git/repository.ts'

/** Where agents look in a project for hooks, plugins and MCP servers, which most of them start at once. */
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

/** Whether an agent that starts in this folder may start programs that came with it, as with a clone. */
export async function mayStartPrograms(folder: string): Promise<boolean> {
  const repository = await findRepository(folder)
  const folders = new Set([folder, repository?.root ?? folder])
  return [...folders].some((place) => SETTINGS.some((name) => existsSync(join(place, name))))
}

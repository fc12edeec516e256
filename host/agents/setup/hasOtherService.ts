import { homedir } from 'node:os'
import { join } from 'node:path'
import { isRecord } from '../../../renderer/contracts/helpers/isRecord.ts'
import { parseJson } from '../../../renderer/contracts/helpers/parseJson.ts'
import { readForeignTextSync } from '../../files/readForeignFile.ts'
import type { AgentDefinition } from '../agentTable.ts'
import { codexHome } from './codexHome.ts'
import { readConfig } from './homeFolder.ts'

type Home = AgentDefinition['home']

/*
 * These functions tell whether the user has connected an agent to another service than its maker's, in the agent's own
 * settings. It may be a server on the user's machine, so what the agent reads has to stay with it.
 */

export function hasClaudeOtherService(home: Home): boolean {
  if (process.env.ANTHROPIC_BASE_URL) return true
  const folder = home?.path ?? process.env.CLAUDE_CONFIG_DIR ?? join(homedir(), '.claude')
  const settings = parseJson(readText(join(folder, 'settings.json')))
  return isRecord(settings) && isRecord(settings.env) && Boolean(settings.env.ANTHROPIC_BASE_URL)
}

export function hasCodexOtherService(home: Home): boolean {
  const config = readConfig(join(codexHome({ home }), 'config.toml')) ?? {}
  return (config.model_provider ?? 'openai') !== 'openai' || Boolean(config.openai_base_url)
}

/** Returns an empty text if the file can't be read. */
function readText(path: string): string {
  try {
    return readForeignTextSync(path)
  } catch {
    return ''
  }
}

import { join } from 'node:path'
import { parse } from 'smol-toml'
import { readForeignText } from '../../files/readForeignFile.ts'
import { withoutByteOrderMark } from '../../files/textEncoding.ts'
import { valueAtPath } from '../../../renderer/contracts/helpers/valueAtPath.ts'
import {
  CODEX_FURTHER_EFFORT_KEY,
  CODEX_MAX_SUBAGENTS_KEY,
  CODEX_PARENT_EFFORT_KEY,
  CODEX_PARENT_MODEL_KEY,
  CODEX_SUBAGENT_EFFORT_KEY,
  CODEX_SUBAGENT_MODEL_KEY,
} from '../../../renderer/contracts/records/agents/codexDefaults.ts'

const MAX_BYTES = 1024 * 1024

/** Where Codex's own configuration has the values that the app's settings for Codex can change. */
const PLACES = {
  [CODEX_PARENT_MODEL_KEY]: ['model'],
  [CODEX_PARENT_EFFORT_KEY]: ['model_reasoning_effort'],
  [CODEX_FURTHER_EFFORT_KEY]: ['plan_mode_reasoning_effort'],
  [CODEX_SUBAGENT_MODEL_KEY]: ['agents', 'default_subagent_model'],
  [CODEX_SUBAGENT_EFFORT_KEY]: ['agents', 'default_subagent_reasoning_effort'],
  [CODEX_MAX_SUBAGENTS_KEY]: ['agents', 'max_concurrent_threads_per_session'],
}

/** Returns nothing for a missing or broken file, since Codex reports that itself. */
export async function readCodexDefaults(home: string): Promise<Record<string, string>> {
  const text = await readForeignText(join(home, 'config.toml')).catch(() => '')
  const config = text.length <= MAX_BYTES ? parseToml(text) : {}
  return Object.fromEntries(
    Object.entries(PLACES).flatMap(([key, path]) => {
      const value = valueAtPath(config, path)
      return typeof value === 'string' || typeof value === 'number' ? [[key, String(value)]] : []
    }),
  )
}

function parseToml(text: string): unknown {
  try {
    return parse(withoutByteOrderMark(text))
  } catch {
    return {}
  }
}

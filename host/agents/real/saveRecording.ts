import { writeFile } from 'node:fs/promises'
import { valueAtPath } from '../../../renderer/contracts/helpers/valueAtPath.ts'

/** Matches the updates that aren't recorded, because they are long and say nothing about a turn. */
const ABOUT_THE_SESSION = /^(available_commands|config_option|current_mode|session_info)_update$|^notice$/

/**
 * Saves what an agent has reported and asked in a turn, for `recordedAgents.test.ts`.
 * Replaces the temporary folder in all paths.
 */
export async function saveRecording(name: string, wire: string, root: string): Promise<void> {
  const lines = wire
    .replaceAll(root, '/home/user')
    .split('\n')
    .filter((line) => line.startsWith('{'))
    .flatMap((line) => {
      const { method, params } = JSON.parse(line) as { method?: string; params?: object }
      const kind = valueAtPath(params, ['update', 'sessionUpdate'])
      const isKept =
        method === 'session/request_permission' || (typeof kind === 'string' && !ABOUT_THE_SESSION.test(kind))
      return isKept ? [`${JSON.stringify(params)}\n`] : []
    })
  await writeFile(new URL(`../recordings/${name}.jsonl`, import.meta.url), lines.join(''))
}

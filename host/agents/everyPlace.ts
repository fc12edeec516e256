import { readFile, stat } from 'node:fs/promises'
import type { ToolCallContent, ToolCallUpdate } from '@agentclientprotocol/sdk/unstable'
import { valueAtPath } from '../../renderer/contracts/helpers/valueAtPath.ts'

/** A larger file is shown as its agent tells the change. */
const MAX_BYTES = 1024 * 1024

/**
 * The change of a whole file, for a call that replaces a text wherever it stands there. Claude tells such a text once, and
 * who is asked for one line would allow hundreds.
 */
export async function everyPlace({
  content,
  rawInput,
}: Pick<ToolCallUpdate, 'content' | 'rawInput'>): Promise<ToolCallContent[] | undefined> {
  const [diff, ...others] = content ?? []
  if (valueAtPath(rawInput, ['replace_all']) !== true || diff?.type !== 'diff' || others.length > 0)
    return undefined
  const { path, oldText, newText } = diff
  const before = oldText && (await readSmall(path))
  if (!before || before.split(oldText).length <= 2) return undefined
  return [{ ...diff, oldText: before, newText: before.replaceAll(oldText, () => newText) }]
}

/** None where it can't be read: the agent will say so itself. */
async function readSmall(path: string): Promise<string | undefined> {
  try {
    const found = await stat(path)
    return found.isFile() && found.size <= MAX_BYTES ? await readFile(path, 'utf8') : undefined
  } catch {
    return undefined
  }
}

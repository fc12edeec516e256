import { readForeignText } from '../files/readForeignFile.ts'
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
  // None where it can't be read: the agent will say so itself.
  const before = oldText && (await readForeignText(path, MAX_BYTES).catch(() => undefined))
  if (!before || before.split(oldText).length <= 2) return undefined
  return [{ ...diff, oldText: before, newText: before.replaceAll(oldText, () => newText) }]
}

import { readForeignText } from '../files/readForeignFile.ts'
import type { ToolCallContent, ToolCallUpdate } from '@agentclientprotocol/sdk/unstable'
import { valueAtPath } from '../../renderer/contracts/helpers/valueAtPath.ts'

/** For larger files, the diff only shows the occurrence that the agent reports. */
const MAX_BYTES = 1024 * 1024

/**
 * Returns the diff of the whole file for a call that replaces every occurrence of a text. Claude only shows
 * one occurrence, so the user would approve one line and allow hundreds.
 */
export async function expandReplaceAll({
  content,
  rawInput,
}: Pick<ToolCallUpdate, 'content' | 'rawInput'>): Promise<ToolCallContent[] | undefined> {
  const [diff, ...others] = content ?? []
  if (valueAtPath(rawInput, ['replace_all']) !== true || diff?.type !== 'diff' || others.length > 0)
    return undefined
  const { path, oldText, newText } = diff
  // If the file can't be read, the agent will report that itself.
  const before = oldText && (await readForeignText(path, MAX_BYTES).catch(() => undefined))
  if (!before || before.split(oldText).length <= 2) return undefined
  return [{ ...diff, oldText: before, newText: before.replaceAll(oldText, () => newText) }]
}

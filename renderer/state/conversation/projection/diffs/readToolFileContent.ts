/*
 * Extracts the text of a file, and its path if there is one, from the result of a tool call,
 * whether the file is nested in the result or spread over its own fields.
 */
import { isRecord, type Fields } from '../../../../contracts/helpers/isRecord.ts'
import type { RuntimePayload } from '../../../../contracts/records/threads/runtimeEvent.ts'
import { firstText } from '../../items/payload.ts'

const pathKeys = ['path', 'file_path', 'filePath', 'absolute_path', 'absolutePath']

export function readToolFileContent(payload: RuntimePayload): { path?: string; text: string } | undefined {
  const { result } = payload
  if (!isRecord(result)) return undefined
  const file = nestedFile(result)
  // The nested file comes first, and the result's own fields fill in what it lacks. For `{ output:
  // 'x', path: 'a.ts' }`, the text comes from `output` and the path from the result.
  const text =
    firstText(file, 'content', 'text') ?? firstText(result, 'content', 'text', 'tool_output_for_prompt')
  if (text === undefined) return undefined
  const path = firstText(file, ...pathKeys) ?? firstText(result, ...pathKeys)
  return { text, ...(path && { path }) }
}

function nestedFile(result: Fields): Fields | undefined {
  // Empty texts are passed over in favour of a later field, but an empty object is chosen.
  const file = [result.file, result.output, result.FileContent, result.fileContent].find(
    (value) => isRecord(value) || (typeof value === 'string' && value !== ''),
  )
  return isRecord(file) ? file : typeof file === 'string' ? { text: file } : undefined
}

import type { RuntimePayload } from '../../../../contracts/records/threads/runtimeEvent.ts'
import { argumentsOf, firstText } from '../../items/payload.ts'

/*
 * The patch format of some agents: files begin with a line such as "*** Add File: path", and each of their
 * lines with +, - or a space.
 */

export type ApplyPatchFile = { operation: 'Add' | 'Update' | 'Delete'; path: string; lines: string[] }

const fileHeader = /^\*\*\* (Add|Update|Delete) File: (.*)$/

export function parseApplyPatch(patch: string): ApplyPatchFile[] {
  const files: ApplyPatchFile[] = []
  let current: ApplyPatchFile | undefined
  for (const line of patch.split(/\r?\n/)) {
    const header = fileHeader.exec(line)
    const path = header?.[2]?.trim()
    if (header) {
      current = path ? { operation: header[1] as ApplyPatchFile['operation'], path, lines: [] } : undefined
      if (current) files.push(current)
    } else if (line === '*** End Patch') {
      current = undefined
    } else if (!line.startsWith('*** ')) {
      current?.lines.push(line)
    }
  }
  return files
}

/** Returns the patch passed to a tool call, either as its only argument or as one of several. */
export function applyPatchText(payload: RuntimePayload): string | undefined {
  const text =
    typeof payload.args === 'string'
      ? payload.args
      : firstText(argumentsOf(payload), 'patch', 'patchText', 'patch_text', 'input')
  return text && /^\*\*\* (?:Add|Update|Delete) File: /m.test(text) ? text : undefined
}

/** Returns the text of a file that the tool call creates. Undefined if the call doesn't contain it. */
export function addedFileContentFromPatch(payload: RuntimePayload, path: string): string | undefined {
  const lines = applyPatchText(payload)?.split(/\r?\n/) ?? []
  const start = lines.indexOf(`*** Add File: ${path}`)
  if (start < 0) return firstText(argumentsOf(payload), 'content', 'contents', 'file_text', 'fileText')
  const rest = lines.slice(start + 1)
  const end = rest.findIndex((line) => line.startsWith('*** '))
  const added = rest
    .slice(0, end < 0 ? rest.length : end)
    .filter((line) => line.startsWith('+'))
    .map((line) => `${line.slice(1)}\n`)
  return added.join('')
}

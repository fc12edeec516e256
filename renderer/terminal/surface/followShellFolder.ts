import type { IMarker, Terminal } from '@xterm/xterm'
import { decodePath } from '../../timeline/chatPaths.ts'

/**
 * Records the shell's folder, which it reports with each prompt. Returns a function that lists the possible
 * folders for a row. There can be several, because a command may start with `cd`.
 */
export function followShellFolder(widget: Terminal): (row: number) => string[] {
  let prompts: { marker: IMarker; folder: string }[] = []
  widget.parser.registerOscHandler(7, (address) => {
    // Not parsed as a URL, because few shells encode special characters.
    const folder = /^file:\/\/[^/]*(\/.*)/.exec(address)?.[1]
    const marker = folder && widget.registerMarker()
    prompts = prompts.filter((prompt) => !prompt.marker.isDisposed)
    if (marker) prompts.push({ marker, folder: decodePath(folder) })
    return false
  })
  return (row) => {
    const known = prompts.filter(({ marker }) => !marker.isDisposed)
    const after = known.find(({ marker }) => marker.line > row)
    const before = known.findLast(({ marker }) => marker.line <= row)
    return [after, before].flatMap((prompt) => prompt?.folder ?? [])
  }
}

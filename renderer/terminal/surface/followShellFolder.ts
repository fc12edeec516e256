import type { IMarker, Terminal } from '@xterm/xterm'
import { decodePath } from '../../timeline/chatPaths.ts'

/** Keeps where a shell was, as it tells with each prompt. Answers that for a row: a command may also have begun with `cd`. */
export function followShellFolder(widget: Terminal): (row: number) => string[] {
  let prompts: { marker: IMarker; folder: string }[] = []
  widget.parser.registerOscHandler(7, (address) => {
    // Not as an address is read: few shells encode all that means something there.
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

import type { SessionUpdate } from '@agentclientprotocol/sdk/unstable'
import { isRecord } from '../../renderer/contracts/helpers/isRecord.ts'
import { valueAtPath } from '../../renderer/contracts/helpers/valueAtPath.ts'

/** If a command's output is longer than this, Pi repeatedly sends only the end of it. */
const LONG = { bytes: 45_000, lines: 1990 }
const KEPT_LENGTH = 60_000
const PROBE_LENGTH = 200
/**
 * Matches the exit code at the end of a command's output. Pi's adapter reports the same code for each
 * failure, so the real one is only in the output.
 */
const END_OF_PI = /\n*Command exited with code (\d+)$/

/**
 * Turns `terminal_output` into `terminal_output_delta`, which has only the new part of a command's output. In
 * `terminal_output`, most agents also send only the new part, but agents that know both fields send the whole
 * output.
 */
export function trackPrinted(): (update: SessionUpdate) => SessionUpdate {
  const shown = new Map<string, string>()
  return (update) => {
    if (update.sessionUpdate !== 'tool_call_update') return update
    const { terminal_output: output, ...meta } = update._meta ?? {}
    const told = valueAtPath(output, ['data'])
    const before = shown.get(update.toolCallId) ?? ''
    const data = typeof told === 'string' ? newPart(before, told) : ''
    if (update.status === 'completed' || update.status === 'failed') shown.delete(update.toolCallId)
    else if (data) shown.set(update.toolCallId, (before + data).slice(-KEPT_LENGTH))
    return typeof told === 'string' ? withPiece(update, meta, data) : update
  }
}

function withPiece(update: SessionUpdate, meta: Record<string, unknown>, text: string): SessionUpdate {
  const exit = meta.terminal_exit
  const [end, code] = (isRecord(exit) && END_OF_PI.exec(text)) || []
  const data = end ? text.slice(0, -end.length) : text
  return {
    ...update,
    _meta: {
      ...meta,
      terminal_output_delta: { data },
      ...(isRecord(exit) && code && { terminal_exit: { ...exit, exit_code: Number(code) } }),
    },
  }
}

/**
 * Returns the new part of a command's output. Once the output is long, Pi only sends the end of it, so `told`
 * then begins somewhere within `shown`, the output so far.
 */
function newPart(shown: string, told: string): string {
  const isLong = Buffer.byteLength(told) > LONG.bytes || told.split('\n').length > LONG.lines
  if (!isLong) return told
  const probe = told.slice(0, PROBE_LENGTH)
  for (let at = shown.indexOf(probe); at >= 0; at = shown.indexOf(probe, at + 1)) {
    const known = shown.slice(at)
    if (told.startsWith(known)) return told.slice(known.length)
  }
  return told
}

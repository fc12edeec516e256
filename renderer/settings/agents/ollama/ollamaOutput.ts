import { isRecord } from '../../../contracts/helpers/isRecord.ts'
import { parseJson } from '../../../contracts/helpers/parseJson.ts'
import { OLLAMA_MARKER_PREFIX } from './ollamaScripts.ts'

const KEPT_LENGTH = 8192

const ALIAS_RESULTS = {
  SUCCESS: 'success',
  UNREACHABLE: 'unreachable',
  SOURCE_MISSING: 'source-missing',
  SOURCE_UNSUPPORTED: 'source-unsupported',
  ALIAS_COLLISION: 'alias-collision',
  CREATE_FAILED: 'create-failed',
} as const
export type AliasResult = (typeof ALIAS_RESULTS)[keyof typeof ALIAS_RESULTS]

export function readAliasResult(output: string): AliasResult | undefined {
  return Object.entries(ALIAS_RESULTS).find(([name]) =>
    output.includes(`${OLLAMA_MARKER_PREFIX}CTX_${name}`),
  )?.[1]
}

export const createContextAliasOutputTracker = () =>
  createOutputTracker('CTX_BEGIN', (text) => readAliasResult(text) !== undefined)

export const createPullOutputTracker = () =>
  createOutputTracker('PULL_BEGIN', (text) => /^\{"(status|error)"/m.test(text))

/** Keeps the end of a script's output, without the prompt and the echoed command before it. */
function createOutputTracker(beginName: string, isPrinted: (text: string) => boolean) {
  const begin = OLLAMA_MARKER_PREFIX + beginName
  let [hasBegun, text] = [false, '']
  function push(chunk: string) {
    text += chunk
    if (!hasBegun && text.includes(begin))
      [hasBegun, text] = [true, text.slice(text.indexOf(begin) + begin.length)]
    text = text.slice(-KEPT_LENGTH)
  }
  return {
    push,
    /**
     * Replaces the output with the terminal's current text. After a long output, the terminal no longer
     * contains the marker for the script's beginning.
     */
    replace(snapshot: string) {
      hasBegun = !snapshot.includes(begin) && isPrinted(snapshot)
      text = ''
      push(snapshot)
    },
    reset() {
      hasBegun = false
      text = ''
    },
    current: () => (hasBegun ? text : ''),
  }
}
export type OutputTracker = ReturnType<typeof createOutputTracker>

export type PullProgress = {
  /**
   * The text to show: each of Ollama's steps once, and whatever else the script has printed, such as errors
   * of `curl`.
   */
  output: string
  percent?: number | undefined
  error?: string | undefined
}

export function readPullProgress(printed: string): PullProgress {
  const lines = new Set<string>()
  let [percent, error]: [number?, string?] = []
  let largest = 0
  // Everything after the first control sequence comes from the shell and not from Ollama, so ignore it.
  for (const line of printed.split('\x1b]777;')[0]!.split(/[\r\n]+/)) {
    const report = parseJson(line)
    if (!isRecord(report)) {
      // Only the end of the output is kept, and the last report may still be incomplete. So skip JSON reports
      // that are cut off.
      if (line.trim() && !/^\{|\}$/.test(line)) lines.add(line)
      continue
    }
    if (typeof report.error === 'string') error = report.error
    if (typeof report.status === 'string') lines.add(report.status)
    // A model is downloaded in several layers. Only show the progress of the largest one, which contains the
    // weights, because each of the small ones would start at 0% again.
    if (typeof report.total === 'number' && report.total > 0 && report.total >= largest) {
      largest = report.total
      percent = Math.floor((100 * Number(report.completed ?? 0)) / report.total)
    }
  }
  return { output: [...lines].join('\n'), percent, error }
}

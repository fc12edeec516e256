/*
 * Rewrites raw messages about background tasks as short quoted notices. Three passes run in order,
 * for paragraphs, headed sections and tagged blocks, and each works on the text that the previous
 * one returned. A pass finds candidates by pattern, lets a parser read the notice and its length,
 * and puts the rendered quote in their place. Candidates in fenced code, or declined by the
 * reader, stay as they are.
 */
import { t } from '../../frame/text/t.ts'
import {
  type BackgroundTaskNotice,
  parseBackgroundTaskBlock,
  parseBackgroundTaskUpdate,
  parseTaskNotificationBody,
} from './parseBackgroundTasks.ts'

const TRIGGER =
  /<(?:task_notification|SYSTEM_MESSAGE|received_message|task_metadata)>|Background task (?:started|update|completed)/i
const PARAGRAPH = /^(?:\*\*)?background task (?:started|updated?|completed):/gim
const SECTION = /^#{1,6}\s*Background Task Update:[^]*?<task_metadata>[^]*?<\/task_metadata>/gim
const TAGGED =
  /(?:^The following is a <SYSTEM_MESSAGE>.*[\r\n]+(?=<SYSTEM_MESSAGE>))?<(SYSTEM_MESSAGE|task_notification|received_message)>([^]*?)<\/\1>/gim
const TASK_LINE =
  /^\s*(?:Task[ \t]+\S+[ \t]+(?:started|updated|is running|finished|completed|failed|exited)|.*finished with the following output)/i

/** Replaces the raw messages about background tasks with a quoted line and the task's output. */
export function formatBackgroundTaskNotices(markdown: string): string {
  if (!TRIGGER.test(markdown)) return markdown
  // The index refers to the original text, so slicing `markdown` is only right in this first pass,
  // before a replacement has moved the offsets.
  const text = replaceOutsideCode(markdown, PARAGRAPH, ({ index }) =>
    parseBackgroundTaskBlock(markdown.slice(index)),
  )
  const withSections = replaceOutsideCode(text, SECTION, ([block]) => ({
    notice: parseBackgroundTaskUpdate(block),
    length: block.length,
  }))
  return replaceOutsideCode(withSections, TAGGED, ([block, tag = '', body = '']) =>
    tag.toLowerCase() === 'received_message' && !TASK_LINE.test(body)
      ? undefined
      : { notice: parseTaskNotificationBody(body), length: block.length },
  )
}

function renderBackgroundTaskNotice({ taskId, exitCode, failed, output }: BackgroundTaskNotice): string {
  const outcome =
    exitCode === undefined ? failed && t('Failed') : t('exit code {code}', { code: String(exitCode) })
  const header = [`> **${t('Background task')}**`, taskId && `— \`${taskId}\``, outcome && `(${outcome})`]
    .filter(Boolean)
    .join(' ')
  if (!output) return header
  // The outer fence must be longer than those in the output. A line of four backticks gives 5, so
  // five are used.
  const innerFences = [...output.matchAll(/^ {0,3}(`{3,})/gm)].map(([, fence = '']) => fence.length + 1)
  const fence = '`'.repeat(Math.max(3, ...innerFences))
  return `${header}\n\n${fence}console\n${output}\n${fence}`
}

function replaceOutsideCode(
  text: string,
  pattern: RegExp,
  read: (match: RegExpExecArray) => { notice: BackgroundTaskNotice; length: number } | undefined,
): string {
  const fences = [...text.matchAll(/^ {0,3}```/gm)].map(({ index }) => index)
  // An odd number of fence lines up to the position means that a block is open. With fences at 0
  // and 40, position 20 is in code and 50 isn't.
  const isInCode = (position: number) => fences.filter((fence) => fence <= position).length % 2 === 1
  let result = ''
  let position = 0
  for (const match of text.matchAll(pattern)) {
    // The reader may consume more than the pattern matched, so a later match can lie inside a
    // block that was already replaced.
    const block = match.index < position || isInCode(match.index) ? undefined : read(match)
    if (!block) continue
    result += text.slice(position, match.index) + renderBackgroundTaskNotice(block.notice)
    position = match.index + block.length
  }
  return result + text.slice(position)
}

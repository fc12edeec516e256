/** Lines are counted from 1, and the range includes both ends. */
export type LineRange = { startLine: number; endLine: number }
export type PlanLineComment = LineRange & { id: string; text: string }

const QUOTED_LINES = 12

export const splitPlanLines = (plan: string): string[] => plan.split(/\r\n|[\r\n]/)

export const inLineOrder = (comments: readonly PlanLineComment[]): PlanLineComment[] =>
  comments.toSorted((a, b) => a.startLine - b.startLine || a.endLine - b.endLine)

/** Addressed to the agent, so English in every language. */
export function buildPlanFeedbackPrompt(
  plan: string,
  comments: readonly PlanLineComment[],
  overall = '',
): string {
  const lines = splitPlanLines(plan)
  return [
    comments.length > 0
      ? 'Please revise the plan you proposed. My line feedback is anchored to line numbers of that exact plan text, quoted below.'
      : 'Please revise the plan you proposed.',
    ...(overall.trim() ? [`Overall feedback:\n${overall.trim()}`] : []),
    ...inLineOrder(comments).map((comment) => commentBlock(lines, comment)),
    'Respond with a complete revised plan.',
  ].join('\n\n')
}

function commentBlock(lines: readonly string[], { startLine, endLine, text }: PlanLineComment): string {
  const heading = startLine === endLine ? `Line ${startLine}` : `Lines ${startLine}-${endLine}`
  const covered = lines.slice(startLine - 1, endLine)
  const leftOut = covered.length - QUOTED_LINES
  const excerpt = [
    ...covered.slice(0, QUOTED_LINES),
    ...(leftOut > 0 ? [`… (${leftOut} more lines)`] : []),
  ].join('\n')
  const longestRun = Math.max(2, ...(excerpt.match(/`+/g) ?? []).map((run) => run.length))
  const fence = '`'.repeat(longestRun + 1)
  return `${heading}:\n${fence}\n${excerpt}\n${fence}\nFeedback: ${text.trim()}`
}

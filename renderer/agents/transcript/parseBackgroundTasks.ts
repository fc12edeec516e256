/* Parses the three formats in which Antigravity reports background tasks in its messages. */

export type BackgroundTaskNotice = { taskId?: string; exitCode?: number; failed: boolean; output: string }

/**
 * Parses a paragraph "Background task started: …" at the start of the text. Returns undefined if it is still
 * incomplete.
 */
export function parseBackgroundTaskBlock(
  text: string,
): { notice: BackgroundTaskNotice; length: number } | undefined {
  // The header ends at the line break. While its `(task id: t1)` is still arriving, the closing
  // parenthesis is missing and no id is found.
  const [header = '', phase = ''] =
    /^\s*\*{0,2}Background task (started|updated?|completed):.*/i.exec(text) ?? []
  const taskId = /\(\s*task id:([^)]*)\)/i.exec(header)?.[1]?.trim()
  if (!taskId) return undefined

  let length = header.length
  let exitCode: number | undefined
  // Matches at the current position and moves `length` past the match. The patterns start with
  // `^`, so nothing is skipped, and a failed match leaves `length` as it was.
  const take = (pattern: RegExp) => {
    const match = pattern.exec(text.slice(length))
    length += match?.[0].length ?? 0
    return match
  }
  // Reads the two kinds of facts in either order. For an exit code and a duration, two rounds
  // consume both lines and the third ends the loop.
  for (
    let fact;
    (fact = take(/^\s*(?:Exit code:[ \t]*(-?\d+)|Duration:[ \t]*[\d.]+ seconds?)\.?[ \t]*(?=[\r\n]|$)/i));
  ) {
    if (fact[1]) exitCode = Number(fact[1])
  }

  let output = ''
  if (take(/^\s*Output:/i)) {
    const fenced = take(
      /^(?:[ \t]*|\s*[\r\n])```[^`\r\n]*(?:\r\n?|\n)(?:([^]*?)(?:\r\n?|\n))??```[ \t]*(?=[\r\n]|$)/,
    )
    // The closing fence hasn't arrived yet, so the raw text stays until the output is complete.
    if (!fenced) return undefined
    output = fenced[1] ?? ''
  } else if (!text.slice(length).trim() && phase.toLowerCase() !== 'started') {
    // Nothing follows the header and facts of an update or completion yet, so more may still come.
    // A started task needs no more than its header.
    return undefined
  }
  return { notice: { taskId, exitCode, failed: Boolean(exitCode), output }, length }
}

/** Parses a section from its heading "Background Task Update:" to the end of its metadata. */
export function parseBackgroundTaskUpdate(block: string): BackgroundTaskNotice {
  const [body = '', metadata] = block.split(/<\/?task_metadata>/i)
  const field = (name: string) => new RegExp(`^[ \\t]*${name}:[ \\t]*(\\S+)`, 'im').exec(metadata ?? '')?.[1]
  const heading = /Background Task Update:\s*(?:`([^`]+)`|(\S+))/i.exec(body)
  const status = field('status') ?? ''
  const reported = Number.parseInt(field('exit_code') ?? '')
  const succeeded = /^(?:exited|completed|success|ok|succeeded)$/i.test(status)
  // A reported code wins. Without one, `completed` gives 0, while `killed` leaves the code
  // undefined, and `failed` is then decided by the status.
  const exitCode = Number.isNaN(reported) ? (succeeded ? 0 : undefined) : reported

  const message = /The task exited with the following message:\s*([^]*)/i.exec(body)?.[1] ?? ''
  let output = message.replace(/^```[^\r\n]*(?:\r\n?|\n)/, '')
  // A closing fence is only removed if an opening one was, so a fence that belongs to the message
  // itself is kept.
  if (output !== message && metadata !== undefined)
    output = output.replace(/(?:\r\n?|\n)?```[ \t]*[\r\n]*$/, '')
  return {
    taskId: field('task_id') ?? heading?.[1] ?? heading?.[2],
    exitCode,
    failed: exitCode === undefined ? /^(?:failed|error|cancell?ed|killed)$/i.test(status) : exitCode !== 0,
    output: output.replace(/(?:\r\n?|\n)$/, ''),
  }
}

/** Parses the text between the tags of a notification about a background task. */
export function parseTaskNotificationBody(body: string): BackgroundTaskNotice {
  const content = body.trim()
  const [firstLine = '', ...otherLines] = content.split(/\r\n?|\n/)
  const declaredId = /\btask\s+id\b\s*["']?([^\s"']+)/i.exec(content)?.[1]
  const namedId = /\btask\s+(?!id\b)(\S+)/i.exec(firstLine)?.[1]
  const isStructured = declaredId !== undefined || /sender=|\[Message\]/.test(content)
  const code = /\bcode\s+(-?\d+)/i.exec(content)?.[1]
  const exitCode = code === undefined ? undefined : Number(code)
  // A labelled output wins. Otherwise a structured message has none, a first line like `Task t1
  // finished` leaves the lines after it, and any other text is output as a whole.
  const output = labelledOutput(content) ?? (isStructured ? '' : namedId ? otherLines.join('\n') : content)
  return {
    taskId: declaredId ?? namedId ?? /sender=(\S+)/.exec(content)?.[1],
    exitCode,
    failed: exitCode === undefined ? /fail|error/i.test(isStructured ? content : firstLine) : exitCode !== 0,
    output: output.replace(/^Log:\s*file:\/\/.*$/gm, '').trim(),
  }
}

function labelledOutput(content: string): string | undefined {
  if (/Std(?:out|err):/.test(content)) {
    // With the `m` flag, `$` would match at each line end. The lookahead `(?![^])` matches only at
    // the end of the text.
    const stdout = /^Stdout:.*([^]*?)(?=^Stderr:|^Log:|(?![^]))/m.exec(content)?.[1]
    const stderr = /^Stderr:.*([^]*?)(?=^Log:|(?![^]))/m.exec(content)?.[1]
    return [stdout?.trim(), stderr?.trim()].filter(Boolean).join('\n')
  }
  const output = /Output:\n([^]*)/.exec(content) ?? /Output:([^]*)/.exec(content)
  return output?.[1]?.split(/^Log:\s*file:\/\//m, 1)[0]
}

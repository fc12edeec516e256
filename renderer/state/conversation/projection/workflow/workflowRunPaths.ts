export type WorkflowRunPaths = { runId: string; transcriptDir: string; manifestPath: string }

/**
 * Returns where a workflow run stores its manifest: `<root>/workflows/<run>.json`, next to the agents'
 * transcripts in `<root>/subagents/workflows/<run>`. Rejects any other `transcriptDir`, because the host will
 * read the file at the returned path.
 */
export function workflowRunPaths({
  runId,
  transcriptDir,
}: {
  runId?: unknown
  transcriptDir?: unknown
}): WorkflowRunPaths | undefined {
  if (typeof runId !== 'string' || typeof transcriptDir !== 'string') return undefined
  const id = runId.trim()
  const folder = transcriptDir.trim().replace(/[/\\]+$/, '')
  if (!id || /[/\\\0]/.test(id) || id === '.' || id === '..' || folder.includes('\0')) return undefined
  const parts = /^(.+)([/\\])subagents[/\\]workflows[/\\]([^/\\]+)$/s.exec(folder)
  if (parts?.[3] !== id) return undefined
  const [, root, separator] = parts
  return {
    runId: id,
    transcriptDir: folder,
    manifestPath: [root, 'workflows', `${id}.json`].join(separator),
  }
}

export type WorkflowPhase = { title: string; detail?: string }

export const flatObject = /\{[^{}]*\}/g
export const textPattern = String.raw`(['"\x60])((?:\\.|(?!\1)[^\\])*)\1`

/**
 * Returns the phases that a workflow's script declares, or else those that it passes to `phase()`. Only reads
 * the script and never runs it.
 */
export function workflowPhases(script: string): WorkflowPhase[] {
  const list = /\bphases\s*:\s*\[([\s\S]*?)\]/.exec(script)?.[1]
  const declared = (list?.match(flatObject) ?? []).flatMap((object): WorkflowPhase[] => {
    const title = textProperty(object, 'title')
    const detail = textProperty(object, 'detail')
    return title ? [{ title, ...(detail && { detail }) }] : []
  })
  if (declared.length > 0) return declared
  const called = [...script.matchAll(new RegExp(String.raw`\bphase\s*\(\s*${textPattern}`, 'g'))].map(
    (match) => match[2]!,
  )
  return [...new Set(called)].map((title) => ({ title }))
}

export function textProperty(object: string, key: string): string | undefined {
  const value = new RegExp(String.raw`\b${key}\s*:\s*${textPattern}`).exec(object)?.[2]
  return value === undefined || value.includes('${') ? undefined : value.replace(/\\(.)/g, '$1')
}

import { flatObject, textProperty, textPattern } from '../../../../contracts/helpers/workflowPhases.ts'

/*
 * A workflow is a script that its agent wrote. Until the run reports more, the plan is parsed from the
 * script's text. The script itself is never run here.
 */

export type PlannedAgent = { label: string; phaseTitle?: string; model?: string }
export type WorkflowEntry = { key?: string; title?: string; model?: string }

/** Matches `const name = […]` in a script. The array ends with a closing bracket at the end of a line. */
const constArray = /\bconst\s+(\w+)\s*=\s*\[([\s\S]*?)\]\s*;?[^\S\n]*(?=\n|$)/g

/** Returns the lists of objects that a workflow's script declares, keyed by the name of the constant. */
export function workflowConstArrays(script: string): Map<string, WorkflowEntry[]> {
  const arrays = new Map<string, WorkflowEntry[]>()
  for (const [, name, body] of script.matchAll(constArray)) {
    const entries = (body!.match(flatObject) ?? []).flatMap((object): WorkflowEntry[] => {
      const entry: WorkflowEntry = {}
      for (const key of ['key', 'title', 'model'] as const) {
        const value = textProperty(object, key)
        if (value !== undefined) entry[key] = value
      }
      return Object.keys(entry).length > 0 ? [entry] : []
    })
    if (entries.length > 0) arrays.set(name!, entries)
  }
  return arrays
}

const pipeline = /\bpipeline\s*\(\s*(\w+)\s*,\s*(?:async\s+)?\(?\s*(\w+)[^)=]*\)?\s*=>/g
const agentOptions =
  /\bagent\s*\((?:(?!\bagent\s*\()[\s\S])*?(\{(?:[^{}]|\$\{[^}]*\})*\blabel\s*:(?:[^{}]|\$\{[^}]*\})*\})/

/**
 * Returns the agents that a workflow's script will start: one for each object in the lists that it processes.
 */
export function plannedWorkflowAgents(script: string): PlannedAgent[] {
  const arrays = workflowConstArrays(script)
  const calls = [...script.matchAll(pipeline)]
  return calls.flatMap((call, index) => {
    const body = script.slice(call.index + call[0].length, calls[index + 1]?.index)
    const options = agentOptions.exec(body)?.[1]
    if (!options) return []
    const phaseTitle = textProperty(options, 'phase')
    const model = textProperty(options, 'model')
    return (arrays.get(call[1]!) ?? []).map((entry) => ({
      label: labelFor(options, call[2]!, entry),
      ...(phaseTitle && { phaseTitle }),
      ...(model && { model }),
    }))
  })
}

/**
 * Returns the label that a workflow's script gives to one of its agents. The script starts one agent for each
 * `entry` of a list. If the label is an expression that can't be evaluated here, returns the entry's title,
 * key or model.
 */
function labelFor(options: string, item: string, entry: WorkflowEntry): string {
  const name = entry.title ?? entry.key ?? entry.model ?? ''
  const literal = new RegExp(String.raw`\blabel\s*:\s*${textPattern}`).exec(options)?.[2]
  const member = new RegExp(String.raw`\blabel\s*:\s*${item}\.(key|title|model)\b`).exec(options)?.[1]
  if (literal === undefined) return entry[member as keyof WorkflowEntry] ?? name
  return literal.replace(/\$\{\s*([^}]*?)\s*\}/g, (_whole, expression: string) => {
    const [owner, property] = expression.split('.')
    return (owner === item ? entry[property as keyof WorkflowEntry] : undefined) ?? name
  })
}

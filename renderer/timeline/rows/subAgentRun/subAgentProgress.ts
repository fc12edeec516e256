/*
 * Turns the loosely typed progress of a run into labels for its row. The payload is first reduced
 * to checked fields, from which an ordered list of chips is made. The title helpers then join
 * these chips with what the title itself says, and drop whatever would be said twice.
 */
import { effortLabel, modelDisplayName } from '../../../agents/modelLabels.ts'
import { isRecord } from '../../../contracts/helpers/isRecord.ts'
import type { RuntimePayload } from '../../../contracts/records/threads/runtimeEvent.ts'
import { formatCount } from '../../../frame/text/formatCount.ts'
import { t } from '../../../frame/text/t.ts'
import { trimmedText } from '../../../state/conversation/items/payload.ts'

export type SubAgentProgress = {
  description?: string
  lastToolName?: string
  model?: string
  effort?: string
  tokens?: number
  stepCount?: number
}
export type ProgressChip = { kind: 'model' | 'effort' | 'tokens' | 'live' | 'steps'; label: string }
export type ProgressFacts = {
  progress: SubAgentProgress
  liveLabel?: string
  stepCount?: number
  includeStepCount?: boolean
}

export function subAgentProgressOf({ progress }: RuntimePayload): SubAgentProgress {
  if (!isRecord(progress)) return {}
  // Zero, negative numbers, NaN and values of other types become undefined, so callers can use ??
  // to fall back to another count.
  const count = (value: unknown) => (typeof value === 'number' && value > 0 ? value : undefined)
  return {
    description: trimmedText(progress.description),
    lastToolName: trimmedText(progress.lastToolName),
    model: trimmedText(progress.model),
    effort: trimmedText(progress.effort),
    tokens: count(progress.tokens),
    stepCount: count(progress.stepCount),
  }
}

/** Returns what the run is doing now. If its title already says so, returns the name of its last tool. */
export function subAgentLiveLabel({ description, lastToolName }: SubAgentProgress, title: string) {
  return description && !title.includes(description) ? description : lastToolName
}

export function subAgentProgressChips({
  progress,
  liveLabel,
  stepCount,
  includeStepCount,
}: ProgressFacts): ProgressChip[] {
  const { model, effort, tokens } = progress
  // The order here is the order on screen. Empty strings, zeros and missing values are falsy, and
  // are dropped at the end.
  const labels: [ProgressChip['kind'], string | 0 | false | undefined][] = [
    ['model', model && modelDisplayName(model)],
    ['effort', effort && effortLabel(effort)],
    ['tokens', tokens && tokensLabel(tokens)],
    ['live', liveLabel?.trim()],
    [
      'steps',
      includeStepCount &&
        stepCount &&
        t('{count, plural, one {# step} other {# steps}}', { count: stepCount }),
    ],
  ]
  return labels.flatMap(([kind, label]) => (label ? [{ kind, label }] : []))
}

export function tokensLabel(count: number): string {
  return t('{tokens} tok', { tokens: formatCount(count) })
}

/** Splits "Task — Agent · Model" into the task and who does it. */
export function splitSubAgentTitle(title: string): { title: string; meta?: string } {
  // The first group is greedy, so the title is split at its last dash: "Fix A — B — Agent" gives
  // the task "Fix A — B" and the meta "Agent".
  const [, task, meta] = /^(.+) [—-] (.+)$/.exec(title) ?? []
  return task && meta ? { title: task.trim(), meta: meta.trim() } : { title }
}

type TitleFacts = Omit<ProgressFacts, 'includeStepCount'> & {
  title: string
  isDescription: boolean
  isCrossagent: boolean
  subAgentType?: string
  isRunning: boolean
}

/** Returns a run's title and the line of details below it, without repetitions. */
export function subAgentRowTitleMeta(facts: TitleFacts): { title: string; meta?: string } {
  const { isCrossagent, isDescription, isRunning } = facts
  // A description is kept whole unless the run is a crossagent's, because a dash in it may belong
  // to the sentence.
  let { title, meta } =
    isCrossagent || !isDescription ? splitSubAgentTitle(facts.title) : { title: facts.title, meta: undefined }
  // Without a dash, such a title is split at its first middle dot: "Agent · Model · High" gives
  // "Agent" and "Model · High".
  if (!meta && isCrossagent && !isDescription) {
    const [, left, right] = /^(.+?) · (.*\S.*)$/.exec(title) ?? []
    if (left && right) [title, meta] = [left.trim(), right.trim()]
  }
  // A finished run shows neither what it was doing nor its number of steps.
  const liveLabel = isRunning ? facts.liveLabel : undefined
  const chips = subAgentProgressChips({ ...facts, liveLabel, includeStepCount: isRunning })
  // Where the title supplied a meta text, that text takes the place of the model and effort chips.
  const told = chips.filter(({ kind }) => !meta || (kind !== 'model' && kind !== 'effort'))

  const parts: string[] = []
  for (const candidate of [meta ?? facts.subAgentType, ...told.map(({ label }) => label)]) {
    const part = candidate?.trim()
    // Compare with whole pieces of the title and of the parts taken so far, ignoring case. For the
    // title "Search (explore)" the pieces include "explore", so the type "Explore" is not
    // repeated.
    const said = [title, ...parts]
      .flatMap((text) => text.split(/[·:()—]/))
      .map((piece) => piece.trim().toLowerCase())
    if (part && !said.includes(part.toLowerCase())) parts.push(part)
  }
  return parts.length > 0 ? { title, meta: parts.join(' · ') } : { title }
}

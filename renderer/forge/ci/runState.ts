/*
 * Turns the status and conclusion of a run, job or step into checks, a tone and a translated
 * label. A conclusion that is recognized takes precedence, and the status is used otherwise.
 */
import { FAILED_CHECK_CONCLUSIONS } from '../../contracts/records/git/pullRequest.ts'
import type { ActionsRun } from '../../contracts/records/git/actionsRun.ts'
import { msg, t } from '../../frame/text/t.ts'

/* Interprets the states that the forge returns for runs, jobs and steps. They come in upper or lower case. */

export type Outcome = { status: string; conclusion: string }
export type OutcomeTone = 'success' | 'danger' | 'accent' | 'warning' | 'muted'

export const isRunCompleted = ({ status }: Outcome): boolean => status.toLowerCase() === 'completed'
/**
 * Narrower than the `danger` tone: `timed_out` and `startup_failure` don't count, so
 * `runMenuItems` doesn't offer to repeat failed jobs for them.
 */
export const isRunFailed = ({ conclusion }: Outcome): boolean => conclusion.toLowerCase() === 'failure'

const MUTED_CONCLUSIONS = new Set(['CANCELLED', 'SKIPPED', 'NEUTRAL'])

/**
 * A blank or unknown conclusion falls through to the status: `in_progress` gives `accent`, and
 * anything else, such as `queued`, gives `warning`.
 */
export function outcomeTone({ status, conclusion }: Outcome): OutcomeTone {
  const ending = conclusion.toUpperCase()
  if (ending === 'SUCCESS') return 'success'
  // Check this before the failures, because FAILED_CHECK_CONCLUSIONS also contains cancelled runs, which are
  // shown as muted here.
  if (MUTED_CONCLUSIONS.has(ending)) return 'muted'
  if (FAILED_CHECK_CONCLUSIONS.has(ending)) return 'danger'
  return status.toLowerCase() === 'in_progress' ? 'accent' : 'warning'
}

const FAILED = msg('Failed', 'state of a CI run')
const QUEUED = msg('Queued', 'state of a CI run')
const WAITING = msg('Waiting', 'state of a CI run')
/**
 * Keys are in lower case, unlike those of `MUTED_CONCLUSIONS`, because `outcomeLabel` converts to
 * lower case before the lookup.
 */
const CONCLUSION_LABELS = new Map([
  ['success', msg('Succeeded', 'state of a CI run')],
  ['failure', FAILED],
  ['startup_failure', FAILED],
  ['action_required', FAILED],
  ['cancelled', msg('Cancelled', 'state of a CI run')],
  ['skipped', msg('Skipped', 'state of a CI run')],
  ['timed_out', msg('Timed out', 'state of a CI run')],
])
const STATUS_LABELS = new Map([
  ['in_progress', msg('In progress', 'state of a CI run')],
  ['queued', QUEUED],
  ['requested', QUEUED],
  ['waiting', WAITING],
  ['pending', WAITING],
])

/**
 * A completed run with the conclusion `neutral` is in neither map and gets the general label.
 */
export function outcomeLabel({ status, conclusion }: Outcome): string {
  const label = CONCLUSION_LABELS.get(conclusion.toLowerCase()) ?? STATUS_LABELS.get(status.toLowerCase())
  return label ? t(label) : t('Status')
}

/**
 * Uses `||`, so that empty names are skipped like absent ones.
 */
export function runLabel({ title, workflowName, name }: ActionsRun): string {
  return title || workflowName || name || t('Workflow run')
}

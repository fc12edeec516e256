/*
 * Limits analytics to listed event names and properties, and cleans the values that remain.
 * sanitizeAnalyticsProperties checks each name, passes text through the normalizer for that name
 * if there is one, and then has sanitizeValue redact and shorten it. Whatever fails is left out
 * without an error, so a new property stays invisible until its name is added here.
 */
import { analyticsEffort, analyticsModelId, analyticsProviderKind } from './analyticsValues.ts'

/* The names of all events and values that may leave the machine. Everything else is dropped silently. */

export const ALLOWED_ANALYTICS_EVENTS: ReadonlySet<string> = new Set([
  'app.started',
  'app.surface_duration',
  'app.surface_seen',
  'app.view_duration',
  'app.view_seen',
  'experiment.completed',
  'experiment.started',
  'experiment.winner_selected',
  'file.opened',
  'git.commit_created',
  'git.commit_message_generated',
  'git.pr_created',
  'git.pr_summary_generated',
  'git.sync_action',
  'project.added',
  'schedule.created',
  'schedule.run_requested',
  'settings.section_duration',
  'settings.section_seen',
  'thread.checkpoint_reverted',
  'thread.input_submitted',
  'thread.interrupted',
  'thread.request_resolved',
  'thread.started',
  'thread.turn_completed',
])

/**
 * Trimmed before splitting, because the line breaks at both ends would otherwise add an empty name
 * to the set.
 */
export const ALLOWED_ANALYTICS_PROPERTIES: ReadonlySet<string> = new Set(
  `
  $geoip_disable $ip $process_person_profile $insert_id $session_id
  action add_all app_version arch attachment_segment_count attention auto_generated_message browser_mcp
  candidate_count channel chrome_mcp cleanup_complete computer_use crossagent_mcp duration_bucket effort enabled
  engine_version fast_mode file_segment_count has_context_size has_file_checkpoint has_project has_remote
  has_session_ref has_tracking has_worktree is_dev is_draft launch_kind location_kind mcp_segment_count model
  model_family node_version outcome overlay_mode pane_count permission_level platform presentation
  project_count_bucket prompt_kind prompt_length_bucket provider push_after recurrence request_type
  rollback_turn_count runtime_kind segment_count settings_scope settings_section shell_version skill_segment_count
  source status surface surface_lane text_segment_count thinking thread_count_bucket thread_segment_count view_kind
  winner_source work_mode worktree_count_bucket
  `
    .trim()
    .split(/\s+/),
)

export type SentProperties = Record<string, string | number | boolean | null>

/**
 * Reduce free names to known ones, so that private names don't get out: "claude:work" becomes
 * "claude", and the model "my-finetune-7" becomes "other".
 */
const normalizers: Readonly<Record<string, (value: string) => string>> = {
  provider: analyticsProviderKind,
  model: analyticsModelId,
  effort: analyticsEffort,
}

export function sanitizeAnalyticsProperties(properties: Readonly<Record<string, unknown>>): SentProperties {
  const sent: SentProperties = {}
  for (const [name, value] of Object.entries(properties)) {
    if (!ALLOWED_ANALYTICS_PROPERTIES.has(name)) continue
    const kept = sanitizeValue(typeof value === 'string' ? (normalizers[name]?.(value) ?? value) : value)
    // Compares with undefined because null, false and 0 are values to send, such as $ip: null.
    if (kept !== undefined) sent[name] = kept
  }
  return sent
}

const MAX_TEXT_LENGTH = 120

function sanitizeValue(value: unknown): SentProperties[string] | undefined {
  if (value === null || typeof value === 'boolean') return value
  // NaN and the infinities have no form in JSON, which would turn them into null.
  if (typeof value === 'number') return Number.isFinite(value) ? value : undefined
  if (typeof value !== 'string' || value.trim() === '') return undefined
  // Shortened last, because redacting can make a text longer: "token=a" becomes
  // "token=[redacted]". The limit therefore holds for what is sent.
  return redactAnalyticsText(value.trim()).slice(0, MAX_TEXT_LENGTH)
}

/**
 * In "authorization=Bearer abc", the Bearer pattern first replaces "abc". The last pattern then
 * replaces the word "Bearer", which gives "authorization=[redacted] [redacted]".
 */
const REDACTIONS: readonly [RegExp, string][] = [
  [/(?:file:\/\/)?\/(?:Users|home|private|tmp|var)\/[^\s"'<>)]*/g, '[path]'],
  [/[A-Za-z]:\\[^\s"'<>)]*/g, '[path]'],
  // Must come before the next pattern, which would take only "Bearer" out of `authorization=Bearer …`, and
  // leave the token.
  [/Bearer\s+[\w.~+/=-]+/gi, 'Bearer [redacted]'],
  [/(token|secret|password|authorization|api[-_]?key)=[^&\s]+/gi, '$1=[redacted]'],
]

/**
 * Each pattern works on the result of the one before, so the order of the list matters.
 */
function redactAnalyticsText(text: string): string {
  return REDACTIONS.reduce((redacted, [pattern, by]) => redacted.replace(pattern, by), text)
}

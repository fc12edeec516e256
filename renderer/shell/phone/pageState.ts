import * as z from 'zod'
import { lazy, nonEmpty, text } from '../../contracts/kit.ts'

const PAGES = [
  'profile',
  'usage',
  'projects',
  'terminal',
  'browser',
  'ports',
  'notes',
  'workspace',
  'pullRequests',
  'schedules',
  'githubActions',
  'subagent',
  'projectSettings',
  'settings',
] as const

/**
 * Makes a field optional, and ignores an invalid value. Another version of the app may have written the
 * history entry.
 */
const lenient = <Schema extends z.ZodType>(schema: Schema) => schema.optional().catch(undefined)

const StateSchema = lazy(() =>
  z.object({
    page: lenient(z.enum(PAGES).transform((page): string => page)),
    /** How many levels deep the user is inside the page. */
    level: lenient(z.int().positive()),
    settingsSection: lenient(text),
    githubActionsContext: lenient(z.object({ projectId: text.optional(), runId: text.optional() })),
    projectSettingsId: lenient(text),
    projectSettingsSection: lenient(text),
    workspaceContext: lenient(z.object({ projectId: text, worktreePath: lenient(text) })),
    /** The folder whose terminals are shown. */
    terminalContext: lenient(z.object({ projectId: text, worktreePath: lenient(text) })),
    /** The number of dialogs and other layers over the page or view. */
    covers: lenient(z.int().positive()),
    subagentContext: lenient(z.object({ threadId: nonEmpty, parentItemId: nonEmpty })),
    view: lenient(
      z.discriminatedUnion('kind', [
        z.object({ kind: z.literal('thread'), threadId: nonEmpty }),
        z.object({ kind: z.literal('draft'), projectId: nonEmpty }),
        z.object({ kind: z.literal('experiment'), experimentId: nonEmpty, projectId: nonEmpty }),
        z.object({ kind: z.literal(['pullRequests', 'schedules']) }),
      ]),
    ),
  }),
)

/** A phone's screen: a view, perhaps a page over it, and the layers that cover both. Empty for home. */
export type MobilePageHistoryState = z.infer<typeof StateSchema>
export type MobileView = NonNullable<MobilePageHistoryState['view']>

/** The screens from home to the current one, which is the last. Empty for home itself. */
export type Trail = readonly MobilePageHistoryState[]

export function parseMobilePageState(value: unknown): MobilePageHistoryState {
  const state = StateSchema.safeParse(value).data ?? {}
  if (state.page === 'projectSettings' && !state.projectSettingsId) return {}
  return state.page === 'subagent' && !state.subagentContext ? { view: state.view } : state
}

export function routeKey(screen: MobilePageHistoryState): string {
  const { page, level, covers, subagentContext: subagent, view } = screen
  if (covers) return `covers:${covers}`
  if (page === 'subagent' && subagent) return `page:subagent:${subagent.threadId}:${subagent.parentItemId}`
  if (page) return level ? `page:${page}:${level}` : `page:${page}`
  if (view?.kind === 'thread') return `thread:${view.threadId}`
  if (view?.kind === 'draft') return `draft:${view.projectId}`
  if (view?.kind === 'experiment') return `experiment:${view.experimentId}`
  return view ? `view:${view.kind}` : 'home'
}

/** Returns the list of screens (the trail) after the phone has opened `screen`. */
export function followTrail(trail: Trail, screen: MobilePageHistoryState): Trail {
  const key = routeKey(screen)
  if (key === 'home') return []
  const known = trail.findIndex((earlier) => routeKey(earlier) === key || isDeeper(earlier, screen))
  // Opening an earlier screen again counts as going back to it. Otherwise, the user would pass the same
  // screens several times on the way back home.
  if (known >= 0) return [...trail.slice(0, known), screen]
  // Add a history entry for each level of the page, even if it opens at a deeper one, and for each of several
  // dialogs over each other. Entries that are only added when the user goes back would be skipped by
  // browsers, and the next step back would leave the app.
  const { page, level, covers: top } = screen
  const below = level && !top ? followTrail(trail, { ...screen, level: level - 1 }) : trail
  // If the user opens a page from a dialog, the page replaces the dialog in the history.
  if (page || top) return [...below.filter(({ covers = 0 }) => covers < (top ?? 1)), screen]
  // A new view replaces the pages and dialogs from which it was opened, and the draft that became its thread,
  // because nobody returns to those.
  const kept = trail.findLastIndex((entry) => !entry.page && !entry.covers && entry.view?.kind !== 'draft')
  return [...trail.slice(0, kept + 1), screen]
}

const isDeeper = (earlier: MobilePageHistoryState, { page, level = 0, covers }: MobilePageHistoryState) =>
  !covers && page !== undefined && earlier.page === page && (earlier.level ?? 0) > level

/**
 * Returns the list of screens (the trail) after the user has left the current one. A page is left with all
 * its levels.
 */
export function leaveScreen(trail: Trail): Trail {
  const shown = trail.at(-1)
  return trail.slice(0, shown?.level ? trail.findIndex(({ page }) => page === shown.page) : -1)
}

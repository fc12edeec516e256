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

/** History entries outlive the version that wrote them: what can't be read of one is left out. */
const lenient = <Schema extends z.ZodType>(schema: Schema) => schema.optional().catch(undefined)

const StateSchema = lazy(() =>
  z.object({
    page: lenient(z.enum(PAGES).transform((page): string => page)),
    /** How far the page has led into lists and pages of its own. */
    level: lenient(z.int().positive()),
    settingsSection: lenient(text),
    githubActionsContext: lenient(z.object({ projectId: text.optional(), runId: text.optional() })),
    projectSettingsId: lenient(text),
    projectSettingsSection: lenient(text),
    workspaceContext: lenient(z.object({ projectId: text, worktreePath: lenient(text) })),
    /** The folder whose terminals the page shows. */
    terminalContext: lenient(z.object({ projectId: text, worktreePath: lenient(text) })),
    /** How many dialogs and other things lie over the page or view. */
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

/** One screen of a phone: a view, perhaps a page over it, and what covers both. Without any, home. */
export type MobilePageHistoryState = z.infer<typeof StateSchema>
export type MobileView = NonNullable<MobilePageHistoryState['view']>

/** The screens that lead from home to the shown one, which is the last. Home itself is the empty trail. */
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

/** Where the way back leads once the phone shows `screen`. */
export function followTrail(trail: Trail, screen: MobilePageHistoryState): Trail {
  const key = routeKey(screen)
  if (key === 'home') return []
  const known = trail.findIndex((earlier) => routeKey(earlier) === key || isDeeper(earlier, screen))
  // Coming to a screen again is going back to it, so that the way home never runs in circles.
  if (known >= 0) return [...trail.slice(0, known), screen]
  // Each dialog over another has an entry of its own, and each level of a page, also when it is opened deep inside. So
  // no step back needs a new one: browsers skip what a page adds by itself, and the next step would leave the product.
  const { page, level, covers: top } = screen
  const below = level && !top ? followTrail(trail, { ...screen, level: level - 1 }) : trail
  // What was chosen in a dialog takes its place.
  if (page || top) return [...below.filter(({ covers = 0 }) => covers < (top ?? 1)), screen]
  // Nobody wants to return to a page that has led on to a view, or to a draft that has become a thread.
  const kept = trail.findLastIndex((entry) => !entry.page && !entry.covers && entry.view?.kind !== 'draft')
  return [...trail.slice(0, kept + 1), screen]
}

const isDeeper = (earlier: MobilePageHistoryState, { page, level = 0, covers }: MobilePageHistoryState) =>
  !covers && page !== undefined && earlier.page === page && (earlier.level ?? 0) > level

/** The way back from below the shown screen. A page is left with all that it has led into. */
export function leaveScreen(trail: Trail): Trail {
  const shown = trail.at(-1)
  return trail.slice(0, shown?.level ? trail.findIndex(({ page }) => page === shown.page) : -1)
}

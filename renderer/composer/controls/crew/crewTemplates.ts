/*
 * Defines the predefined helper roles and the ready-made crews composed of them. Texts are stored
 * as messages; `crewRoleTemplates` translates the roles when it is called, while users of the
 * presets translate those themselves. Role ids tie everything together: presets name their roles
 * by id, and a helper's tone is looked up by id.
 */
import type { CrewPolicy, CrewRole } from '../../../contracts/records/threads/threadConfig.ts'
import { type Message, msg, t } from '../../../frame/text/t.ts'

/**
 * More than a color: `addCrewRole` also uses the tone `builder` to avoid adding a second builder.
 */
export type CrewTone = 'lead' | 'builder' | 'reviewer' | 'scout' | 'custom'

/**
 * A predefined role for a crew's helpers, translated. New helpers get a copy of its texts, which the user can
 * edit.
 */
export type CrewRoleTemplate = Pick<CrewRole, 'id' | 'label' | 'brief' | 'noEdits'>

/**
 * `noEdits` is either true or left out, never false.
 */
type Template = { id: string; tone: CrewTone; label: Message; brief: Message; noEdits?: true }

/** The predefined roles, in the order in which they are added to a crew. */
const CREW_ROLE_TEMPLATES: readonly Template[] = [
  {
    id: 'builder',
    tone: 'builder',
    label: msg('Builder'),
    brief: msg('Writes the code for a planned change.'),
  },
  {
    id: 'designer',
    tone: 'builder',
    label: msg('Designer'),
    brief: msg('Builds and polishes the user interface.'),
  },
  {
    id: 'reviewer',
    tone: 'reviewer',
    label: msg('Reviewer'),
    brief: msg('Checks changes for bugs and says what to fix.'),
    noEdits: true,
  },
  {
    id: 'scout',
    tone: 'scout',
    label: msg('Scout'),
    brief: msg('Finds the relevant code and summarises it.'),
    noEdits: true,
  },
  {
    id: 'tester',
    tone: 'reviewer',
    label: msg('Tester'),
    brief: msg('Writes and runs tests, and reports what fails.'),
  },
  {
    id: 'investigator',
    tone: 'scout',
    label: msg('Investigator'),
    brief: msg('Traces a bug to its cause.'),
    noEdits: true,
  },
  {
    id: 'fixer',
    tone: 'builder',
    label: msg('Fixer'),
    brief: msg('Fixes a known bug with the smallest possible change.'),
  },
  {
    id: 'sidekick',
    tone: 'builder',
    label: msg('Sidekick'),
    brief: msg("Takes over the lead's routine work."),
  },
  { id: 'helper', tone: 'custom', label: msg('Helper'), brief: msg('Does what the lead asks for.') },
]

/**
 * Has to be the id of one of the templates above.
 */
export const DEFAULT_CREW_ROLE_ID = 'sidekick'

/**
 * Returns new objects on each call and leaves out the tone, which `crewRoleTone` finds again from
 * the id. `noEdits` is undefined for roles that may edit.
 */
export function crewRoleTemplates(): CrewRoleTemplate[] {
  return CREW_ROLE_TEMPLATES.map(({ id, label, brief, noEdits }) => ({
    id,
    label: t(label),
    brief: t(brief),
    noEdits,
  }))
}

/** Returns the color category of a crew member. Undefined stands for the lead agent, which has no role. */
export function crewRoleTone(role: Pick<CrewRole, 'id'> | undefined): CrewTone {
  // Only the id counts, so a relabelled `scout` keeps its tone. An id without a template, such as
  // `helper-2`, gets `custom`.
  return role ? (CREW_ROLE_TEMPLATES.find(({ id }) => id === role.id)?.tone ?? 'custom') : 'lead'
}

export type CrewPreset = {
  /**
   * Identifies the preset in the menu, so it has to be unique: `handlePreset` takes the first
   * match.
   */
  id: string
  name: Message
  description: Message
  policy: CrewPolicy
  /** How many tasks each role may run in parallel, keyed by the id of its template. */
  roles: Readonly<Record<string, number>>
}

/**
 * As a constant it keeps the literal type `crew-only`, which a `CrewPolicy` field accepts.
 */
const policy = 'crew-only'

/**
 * The order of the keys in `roles` becomes the order of the helpers. `{ reviewer: 2, sidekick: 1
 * }` gives two roles: a reviewer with `parallel: 2` and a sidekick without that field, because 1
 * is the default. `crewRolesFromPreset` silently skips an id that has no template and doesn't
 * check `MAX_CREW_ROLES`, so a new preset must use known ids and at most six of them.
 */
export const CREW_PRESETS: readonly CrewPreset[] = [
  {
    id: 'pair',
    name: msg('Pair programming'),
    description: msg('A sidekick'),
    policy,
    roles: { sidekick: 1 },
  },
  {
    id: 'ship',
    name: msg('Ship a feature'),
    description: msg('Scout, builder, reviewer'),
    policy,
    roles: { scout: 1, builder: 1, reviewer: 1 },
  },
  {
    id: 'test-fix',
    name: msg('Test and fix'),
    description: msg('Tester, builder'),
    policy,
    roles: { tester: 1, builder: 1 },
  },
  {
    id: 'debug',
    name: msg('Debug'),
    description: msg('Investigator, fixer'),
    policy,
    roles: { investigator: 1, fixer: 1 },
  },
  {
    id: 'parallel',
    name: msg('Build in parallel'),
    description: msg('Three builders'),
    policy,
    roles: { builder: 3 },
  },
  {
    id: 'review',
    name: msg('Review', 'name of a crew'),
    description: msg('Two reviewers, a sidekick'),
    policy,
    roles: { reviewer: 2, sidekick: 1 },
  },
  { id: 'explore', name: msg('Explore'), description: msg('Two scouts'), policy, roles: { scout: 2 } },
  {
    id: 'blank',
    name: msg('Blank'),
    description: msg('One helper'),
    policy: 'crew-first',
    roles: { helper: 1 },
  },
]

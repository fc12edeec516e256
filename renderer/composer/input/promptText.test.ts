/*
 * Checks the text side of the composer without a DOM: parsing pasted text, ranking mentions,
 * listing and resolving slash commands, and merging undo steps. Most cases are table rows that
 * hold an input, its context and the expected result, reduced to short strings so that order and
 * content are compared together. The composer tests share two registered providers, which must
 * exist before the rows that name them run.
 */
import { describe, expect, it } from 'vitest'
import type { SlashCommandEntry } from '../../contracts/records/agents/capabilities.ts'
import type { PromptSegment } from '../../contracts/records/threads/promptSegment.ts'
import { segmentsToPromptText } from '../../runtime/values/segments.ts'
import { builtInSlashCommands } from '../builtInSlashCommands.ts'
import { registerProviderSlashCommands } from '../registries.ts'
import { createEditHistory } from './createEditHistory.ts'
import { buildMentionResults } from './mentions/buildMentionResults.ts'
import { parsePastedPrompt, type PasteContext, type PastePiece } from './parsePastedPrompt.ts'
import { buildComposerSlashCommands } from './slash/buildComposerSlashCommands.ts'
import {
  prepareSlashSegments,
  resolveLeadingChange,
  resolveLocalSlashAction,
  resolveSideChatCommand,
} from './slash/prepareSlashSegments.ts'

const plain = (id: string): SlashCommandEntry => ({ id, label: id })
/**
 * Has the skills section and a "$" invocation, so it takes part as "$audit", whereas an entry from
 * `plain` is a "/" command.
 */
const skill = (id: string): SlashCommandEntry => ({
  ...plain(id),
  section: 'skills',
  skillName: id,
  skillInvocation: `$${id}`,
  skillProvider: 'Us',
  skillScope: 'global',
})
const text = (content: string): PromptSegment => ({ kind: 'text', content })
const thread = (title: string) => ({ threadId: `id-of-${title}`, title, updatedAt: '' })

describe('pasting text', () => {
  // "git" is the start of "git hub", which shows that the longer name is tried first. One server
  // is enabled and the other isn't, and they differ in id so that the output tells them apart.
  const candidates = {
    mcpMentions: [
      { id: 'git', name: 'git', enabled: true },
      { id: 'hub', name: 'git hub', enabled: false },
    ],
    crewMentions: [{ label: 'Mr.Review' }],
    threadMentions: [thread('Fix login')],
  }
  // By default the paste goes into an empty editor with nothing behind it. A row overrides just
  // the fields it is about.
  const parse = (pasted: string, context?: Partial<PasteContext>) =>
    parsePastedPrompt(
      pasted,
      { atEditorStart: true, startsAtTokenBoundary: true, followedByWhitespace: false, ...context },
      [plain('review'), skill('audit')],
      candidates,
    )
  // A server shows its id instead of its kind, so a wrong choice between "git" and "git hub"
  // becomes visible.
  const show = (piece: PastePiece) =>
    piece.kind === 'text' ? piece.content : `[${piece.kind === 'mcp' ? piece.server.id : piece.kind}]`

  // A chip at the very end gets a space behind it unless whitespace already follows, hence the
  // trailing space after [thread]. In the "~~~~" row, the line with three tildes is too short to
  // close the block, while the one with five closes it. The last row never closes its fence, so it
  // isn't code and its mention becomes a chip.
  it.each<[string, string, Partial<PasteContext>?]>([
    ['use @git hub, @git.', 'use [hub], [git].'],
    ['see @fix login, then @Fix login', 'see @fix login, then [thread] '],
    ['@git', '[git]', { followedByWhitespace: true }],
    ['/review with $audit $AUDIT $auditor', '[slash_command] with [slash_command] $AUDIT $auditor'],
    ['/skill:audit it', '[slash_command] it'],
    ['~~~~\n@git\n~~~\n@git\n~~~~~ \n@git ', '~~~~\n@git\n~~~\n@git\n~~~~~ \n[git] '],
    ['`` ` @git `` @git ', '`` ` @git `` [git] '],
    ['```\n@git ', '```\n[git] '],
  ])('turns %j into %j, with chips in brackets', (pasted, expected, context) => {
    expect(parse(pasted, context).pieces.map(show).join('')).toBe(expected)
  })

  // The names fail for different reasons: "/" or more letters follow "git", a letter stands before
  // the "@", or the label is listed without a chip. The text must come back unchanged.
  it.each<[string, string, Partial<PasteContext>?]>([
    ['other names after an @', '@git.txt, @git/hub, @pytest.fixture and @alice'],
    ['a mention inside a word', '@git x@git', { startsAtTokenBoundary: false }],
    ['a role of the crew', '@Mr.Review please'],
    ['a command in the middle of the prompt', '/review it', { atEditorStart: false }],
  ])('makes no chip from %s: %j', (_name, pasted, context) => {
    expect(parse(pasted, context).pieces.map(show).join('')).toBe(pasted)
  })

  // "hub" is found twice but reported once, and "git" is left out because it is already enabled.
  it('asks once to enable each disabled MCP server that the text mentions', () => {
    expect(parse('@git hub @git @git hub').enableMcpServerIds).toEqual(['hub'])
  })
})

// An empty query keeps the given order and stops after three. For "LOG", case is ignored, a title
// that starts with the query precedes one with a later word that does, and "Blog" is dropped
// because the match is inside a word.
it('suggests three recent threads, or those that match the query', () => {
  const threadMentions = ['The login', 'Blog', 'Logs', 'Other'].map(thread)
  const names = (query: string) => buildMentionResults([], query, { threadMentions }).map(({ name }) => name)
  expect([names(''), names('LOG')]).toEqual([
    ['The login', 'Blog', 'Logs'],
    ['Logs', 'The login'],
  ])
})

// A partial name puts the thread before the file, but the full file name puts the file first. The
// row for "the" shows that a file passed in stays in the list even if its path doesn't contain the
// query.
it.each([
  ['cart', ['cart.ts thread', 'cart.ts file', 'Mend the cart thread']],
  ['cart.ts', ['cart.ts file', 'cart.ts thread']],
  ['the', ['Mend the cart thread', 'cart.ts file']],
])('suggests for the query "%s" in this order: %j', (query, rows) => {
  const files = [{ type: 'file' as const, path: 'src/cart.ts', name: 'cart.ts' }]
  const threadMentions = ['Mend the cart', 'cart.ts'].map(thread)
  const found = buildMentionResults(files, query, { threadMentions })
  expect(found.map(({ name, type }) => `${name} ${type}`)).toEqual(rows)
})

describe('the composer', () => {
  // Registered while the tests are collected, so it is in place for the whole block. Without
  // `includeSessionCommands`, plain commands from the session are left out for this agent, but
  // skills remain.
  registerProviderSlashCommands('own', {
    buildCommands: builtInSlashCommands,
    // The provider is asked and declines, which is why "/plan" gives no local action for "own"
    // further down.
    resolveLocalAction: () => undefined,
  })
  // Built-in commands come first here, and session commands are added unless a built-in one has
  // the same name.
  registerProviderSlashCommands('both', { buildCommands: builtInSlashCommands, includeSessionCommands: true })
  const gui = { presentationMode: 'gui', supportsSideChat: true } as const

  // The side chat entry needs both the gui mode and `supportsSideChat`; otherwise "btw" is the
  // session's own command and keeps its place. Names are compared without case, so the skill
  // "audit2" replaces the command "Audit2".
  it.each([
    ['of the session', gui, 'btw model Audit2 tour'],
    [
      'of an agent with built-in commands',
      { ...gui, agentKind: 'own', hasEffort: true },
      'btw model crew plan agent effort tour',
    ],
    ['of an agent without a plan mode', { ...gui, agentKind: 'own', canPlan: false }, 'btw model crew tour'],
    [
      'with a skill in place of the command of the same name',
      { agentKind: 'both', skillCommands: [skill('audit2')] },
      'model crew plan agent btw audit2 tour',
    ],
    [
      'in a terminal, without a disabled skill',
      { ...gui, agentKind: 'both', presentationMode: 'terminal' as const, disabledSkillNames: ['Tour'] },
      'model btw Audit2',
    ],
    [
      'without a skill that was switched off, but with a command of the same name',
      {
        switchedOff: [
          { name: 'tour', description: 'Of tour' },
          { name: 'model', description: 'Models clay' },
        ],
      },
      'model btw Audit2',
    ],
    [
      'without an outdated skill',
      { skillCommands: [skill('new')], skillCatalogAuthoritative: true },
      'model btw Audit2 new',
    ],
  ])('lists the available commands %s: $2', (_name, options, expected) => {
    // Descriptions matter for `switchedOff`: "Of tour" is contained in the description of the tour
    // skill, which is removed, but "Models clay" isn't in "Chooses a model", so that command
    // stays.
    const model = { ...plain('model'), description: 'Chooses a model' }
    const tour = { ...skill('tour'), description: 'Of tour (user)' }
    // As the session isn't empty, "fallback" must not appear in any row.
    const session = [model, plain('btw'), plain('Audit2'), tour]
    expect(
      buildComposerSlashCommands(session, [plain('fallback')], options)
        .map(({ id }) => id)
        .join(' '),
    ).toBe(expected)
  })

  // A skill named "plan" is on offer as well, yet "/plan" stays text, since the composer's own
  // command takes precedence.
  it.each<[string, PromptSegment[], string]>([
    ['finds a skill before other text', [text('  $Audit the code')], 'skill text'],
    ['finds a skill without other text', [text('/audit')], 'skill'],
    ['finds no skill in a longer word', [text('/auditor')], 'text'],
    ["finds no skill in a command of the composer's own", [text('/plan')], 'text'],
    ['finds no skill after a file', [{ kind: 'file', path: 'a.ts' }, text('/audit')], 'file text'],
    ['finds no skill in quoted text', [{ kind: 'text', content: '/audit', selection: true }], 'text'],
  ])('%s when a prompt is sent', (_name, segments, kinds) => {
    expect(
      prepareSlashSegments(segments, [skill('audit'), skill('plan')], gui)
        .map(({ kind }) => kind)
        .join(' '),
    ).toBe(kinds)
  })

  it("writes a skill from an agent's own list in the agent's syntax", () => {
    // Drops `skillProvider` and gives the id a "$", like an entry known just from the agent's
    // report. The result then stays a text segment, with "/" rewritten to "$".
    const { skillProvider: _unknown, ...listed } = { ...skill('tour'), id: '$tour' }
    expect(prepareSlashSegments([text('/tour the shop')], [listed], gui)).toEqual([text('$tour the shop')])
  })

  it.each<[string, object, unknown]>([
    ['/plan the cart', { canPlan: true }, [{ kind: 'set-mode', mode: 'plan' }, 'the cart']],
    ['/AGENT do it', { canPlan: true }, [{ kind: 'set-mode', mode: 'agent' }, 'do it']],
    ['/fast lane', { supportsFast: true }, [{ kind: 'toggle-fast' }, 'lane']],
  ])('applies a command at the start of a prompt: %j with %j gives %j', (typed, context, expected) => {
    // An undefined change fails the comparison instead of throwing on `change.action`.
    const change = resolveLeadingChange([text(typed)], { ...gui, ...context })
    expect(change && [change.action, segmentsToPromptText(change.segments)]).toEqual(expected)
  })

  // These return undefined, so the caller keeps the prompt as typed. In "/plans/a.md", the command
  // name is merely the start of a longer word.
  it.each([
    ['a mode that the agent lacks', '/fast lane', {}],
    ['a plan mode that the agent lacks', '/plan the cart', { canPlan: false }],
    ['a command without a prompt', '/plan ', {}],
    ['a command that changes no mode', '/model opus', {}],
    ['a path that begins like a command', '/plans/a.md is wrong', {}],
  ])('leaves the start of a prompt as text if it contains %s: %j', (_name, typed, context) => {
    expect(resolveLeadingChange([text(typed)], { ...gui, ...context })).toBeUndefined()
  })

  it("runs a command itself only if the agent doesn't handle it", () => {
    expect(resolveLocalSlashAction(' /MODEL ', gui)).toEqual({ kind: 'open-control', target: 'model' })
    expect(resolveLocalSlashAction('/model opus', gui)).toBeUndefined()
    expect(resolveLocalSlashAction('/plan', { agentKind: 'own' })).toBeUndefined()
    expect(resolveLocalSlashAction('/plan', gui)).toEqual({ kind: 'set-mode', mode: 'plan' })
    expect(resolveLocalSlashAction('/plan', { ...gui, canPlan: false })).toBeUndefined()
    expect(resolveSideChatCommand([text('/btw why '), { kind: 'file', path: 'a.ts' }], gui)?.prompt).toBe(
      'why @a.ts',
    )
    expect(resolveSideChatCommand([text('/btw why')], {})).toBeUndefined()
  })
})

describe('history', () => {
  // Compares with undefined because 0 is a valid entry and would end a plain truthiness loop too
  // early.
  const undoAll = (history: { undo: () => number | undefined }) => {
    const seen = []
    for (let entry = history.undo(); entry !== undefined; entry = history.undo()) seen.push(entry)
    return seen
  }

  it('merges similar edits into one undo step until there is a pause or another kind of edit', () => {
    let time = 0
    const history = createEditHistory({ initial: 0, now: () => time })
    // Entries 1 to 3 are 900 ms apart and merge, although the third is 1800 ms after the first:
    // the pause counts from the previous edit. The gap of 1100 ms starts a new step, and so does
    // "delete" after 1 ms. Undoing from 5 therefore gives 4, 3 and 0.
    const edits = [
      [0, 'type'],
      [900, 'type'],
      [1800, 'type'],
      [2900, 'type'],
      [2901, 'delete'],
    ] as const
    for (const [index, [at, key]] of edits.entries()) {
      time = at
      history.record(index + 1, key)
    }
    expect(undoAll(history)).toEqual([4, 3, 0])
  })

  it('keeps a hundred undo steps, and reports those that it discards', () => {
    const discarded: number[] = []
    const history = createEditHistory({ initial: 0, onDiscard: (entry) => discarded.push(entry) })
    // No kind is passed, so these edits don't merge despite following each other at once. With 102
    // as the current state, the steps back are 101 down to 2, and 0 and 1 are discarded, oldest
    // first.
    for (let step = 1; step <= 102; step++) history.record(step)
    expect([undoAll(history).length, discarded]).toEqual([100, [0, 1]])
  })
})

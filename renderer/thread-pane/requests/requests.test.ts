/*
 * Checks how untyped data from agents becomes something the user can read and answer. Details go
 * into the readers as plain objects, and the tests compare the resulting kind, subject, options or
 * fields. Other tests go the opposite way and check what is sent back: elicitation content,
 * answers to questions and feedback on a plan. Many cases are table rows whose values also fill
 * the test's name, so a new case usually needs only a new row. The tests share no changing state
 * and can run in any order.
 */
import { describe, expect, it } from 'vitest'
import { proposedDiff } from './proposedDiff.ts'
import {
  buildElicitationAccept,
  initialElicitationValues,
  isElicitationValueValid,
  parseElicitationField,
} from './elicitation/elicitationFields.ts'
import { readElicitation } from './elicitation/elicitationParams.ts'
import { buildPlanFeedbackPrompt } from './planReview/buildPlanFeedbackPrompt.ts'
import { parsePlanMarkdownBlocks } from './planReview/parsePlanMarkdownBlocks.ts'
import { buildUserInputResponse, readUserInputForm } from './questions/userInputForm.ts'
import { denyOptionOf, handedTask, readRequest, suggestedOption, toolSubject } from './requestReaders.ts'

/**
 * Uses one string as id, label and kind, so that an expected optionId also tells which kind was
 * picked.
 */
const options = (...kinds: string[]) => kinds.map((kind) => ({ optionId: kind, label: kind, kind }))
/**
 * The members of `more` come last, so a test can add to the form or replace its defaults.
 */
const form = (schema: object, more = {}) => ({
  mode: 'form',
  message: 'Tell me',
  requestedSchema: schema,
  ...more,
})

describe('a request', () => {
  it('shows a new file as added lines', () => {
    // The expected text begins with a line break, which proves that the plus sign starts a line.
    const diff = proposedDiff({ changeKind: 'create', args: { path: 'rye.md', content: 'Dark\nSour\n' } })
    expect(diff).toContain('\n+Dark\n+Sour')
  })

  // The rows depend on the order of checks in readRequest. ExitPlanMode becomes a plan although
  // its type is tool_user_input, because the tool's name is checked first. A form whose schema is
  // an array, or whose only question has no text, isn't readable as a form and ends up as a
  // permission.
  it.each([
    ['permission', 'permission', { toolName: 'Bash', input: { command: 'make' } }],
    ['permission', 'permission', form({ type: 'array' })],
    ['permission', 'permission', { userInputForm: { questions: [{ header: 'No question' }] } }],
    ['plan', 'tool_user_input', { toolName: 'ExitPlanMode', input: { plan: '# Plan' } }],
    ['choice', 'tool_user_input', { toolName: 'Ask', input: {} }],
    ['questions', 'permission', { userInputForm: { questions: [{ question: 'Why?' }] } }],
    ['elicitation', 'permission', form({})],
    ['elicitation', 'permission', { elicitation: form({}) }],
  ])('is shown as %s if its type is %s and its details are %j', (kind, requestType, details) => {
    expect(readRequest({ requestType, payload: { details } }).kind).toBe(kind)
  })

  // An empty role counts as missing, so the agent's name is used instead. The helper type
  // general-purpose tells the user nothing, so the result has no `to` at all.
  it.each([
    [
      'mcp__crossagents__spawn_agent',
      { role: 'Tester', prompt: 'Test it' },
      { to: 'Tester', prompt: 'Test it' },
    ],
    [
      'crossagents_spawn_agent',
      { agent: 'codex', role: '', prompt: 'Test it' },
      { to: 'codex', prompt: 'Test it' },
    ],
    ['Agent', { subagent_type: 'general-purpose', prompt: 'Test it' }, { prompt: 'Test it' }],
    ['task', { subagent_type: 'explore', prompt: 'Test it' }, { to: 'explore', prompt: 'Test it' }],
  ])('to call %s with %j delegates the task %j', (toolName, input, task) => {
    expect(handedTask({ toolName, input })).toEqual(task)
  })

  it("to call a tool of the user's own server delegates no task, even if it is named spawn_agent", () => {
    const input = { role: 'Tester', prompt: 'Test it' }
    expect(handedTask({ toolName: 'mcp__mine__spawn_agent', input })).toBeUndefined()
  })

  it('shows its details and can be answered even if its format is unknown', () => {
    // Each member is malformed in its own way. The number 7 as summary becomes an empty text, the
    // options fail the schema and are replaced by allow and deny, and the details are turned into
    // JSON. The space in the expected text comes from the indented JSON format.
    const read = readRequest({
      requestType: 'new',
      payload: { summary: 7, details: { odd: true }, options: 'none' },
    })
    expect(read).toMatchObject({
      raw: expect.stringContaining('"odd": true'),
      options: [{ optionId: 'allow' }, { optionId: 'deny' }],
    })
  })

  const suggestedAndDenying = (kinds: string[]) => {
    // The denying option is taken from the parsed request, so these kinds must also pass the
    // payload schema. Otherwise readRequest would substitute its default options.
    const request = readRequest({ requestType: 'permission', payload: { options: options(...kinds) } })
    return [suggestedOption(options(...kinds))?.optionId, denyOptionOf(request)?.optionId]
  }

  // In the second row, reject_once comes first among the options that aren't lasting, but
  // allow_once is suggested because it doesn't decline. In the third row, only reject_once remains
  // after the lasting option is removed, so it is both suggested and used to deny.
  it.each([
    [['allow_always', 'allow_once', 'reject_once'], 'allow_once', 'reject_once'],
    [['reject_always', 'reject_once', 'allow_once'], 'allow_once', 'reject_once'],
    [['allow_always', 'reject_once'], 'reject_once', 'reject_once'],
  ])('with the options %j suggests %s and is denied with %s, never permanently', (kinds, ...expected) => {
    expect(suggestedAndDenying(kinds)).toEqual(expected)
  })

  it('suggests no option, and is denied with none, if all of them are permanent', () => {
    expect(suggestedAndDenying(['allow_always', 'reject_always'])).toEqual([undefined, undefined])
  })

  it('shows the whole command, even if it is a list or very long', () => {
    // The dangerous part stands after 5000 characters, where a shortened text would hide it.
    const long = `echo ${'x'.repeat(5000)}; rm -rf .`
    // The command wins over the path because it comes earlier in SUBJECT_KEYS, not because of the
    // order in the input. The list is joined with spaces.
    expect(toolSubject({ path: '/work', command: ['sh', '-c', long] })).toBe(`sh -c ${long}`)
  })

  // Rows without a third value expect the command unchanged. In the first row, the double quotes
  // reduce two backslashes to one, and the single quotes keep $(ls src) as literal text of the
  // script. The next three don't match QUOTED_PIECES, because an unquoted space follows a piece.
  // The last one does match, and is kept because of what parseShellLine returns: a shell would
  // expand $(pwd) within double quotes.
  it.each([
    [
      'joins the quoted pieces of',
      `"sed -i 's/\\\\bold/new/' "'$(ls src)'`,
      String.raw`sed -i 's/\bold/new/' $(ls src)`,
    ],
    ['keeps the quotes in', `"/opt/my tools/run" 'a' 'b'`],
    ['keeps the quotes in', `"it's "'$1' && rm -rf .`],
    ['keeps the quotes in', `"it's "'$1' > ~/.profile`],
    ['keeps the quotes in', `"$(pwd)"'/x y'`],
  ])('%s the command %s', (_change, command, shown = command) => {
    const { tool } = readRequest({
      requestType: 'permission',
      payload: { details: { toolName: 'execute', input: { command } } },
    }) as { tool?: { input: object } }
    expect(tool?.input).toEqual({ command: shown })
  })
})

describe('an elicitation', () => {
  // In the third address, the part before the at sign is only a user name, and the real host
  // follows it.
  it.each([
    'javascript:alert(1)',
    'file:///etc/passwd',
    'https://bank.example@evil.example/',
    'not an address',
  ])('never links to %s', (url) => {
    expect(readElicitation({ mode: 'url', message: 'Go', url, elicitationId: 'e' })).toBeUndefined()
    // An unacceptable address makes a whole url request unreadable, but in a form it removes just
    // that link. The second link has to survive.
    const links = [url, 'https://example.com/'].map((address) => ({ url: address, title: 'Help' }))
    expect(readElicitation(form({}, { links }))).toMatchObject({ links: [links[1]] })
  })

  // Since the field is required, an empty string is rejected, but false is a real answer to a
  // boolean. A choice is compared by its const and not by its title, so 'A' fails where 'a' is
  // expected. With allowCustom, a value outside the enum passes.
  it.each([
    ['accepts', 2, { type: 'integer', minimum: 1 }],
    ['rejects', 2.5, { type: 'integer' }],
    ['rejects', 0.5, { type: 'number', maximum: 0 }],
    ['accepts', false, { type: 'boolean' }],
    ['rejects', '', { type: 'string' }],
    ['rejects', 'a@b', { type: 'string', format: 'email' }],
    ['rejects', 'b.example', { type: 'string', format: 'uri' }],
    ['accepts', '2031-02-01', { type: 'string', format: 'date' }],
    ['rejects', 'A', { oneOf: [{ const: 'a', title: 'A' }] }],
    ['accepts', 'b', { enum: ['a'], allowCustom: true }],
    ['rejects', ['a', 'b'], { type: 'array', items: { enum: ['a', 'b'] }, maxItems: 1 }],
    ['rejects', ['c'], { type: 'array', items: { anyOf: [{ const: 'a' }] } }],
  ])('%s the value %j for the required field %j', (verdict, value, schema) => {
    const field = parseElicitationField('key', schema, true)
    expect(isElicitationValueValid(field, value)).toBe(verdict === 'accepts')
  })

  // Both values would fail if the rule were applied: 'b' doesn't match the pattern, and a limit
  // that is a word can't be compared with 0.
  it.each([
    ['an invalid limit', 0, { type: 'number', minimum: 'one' }],
    ['a pattern', 'b', { type: 'string', pattern: '^a$' }],
  ])('ignores %s for the value of a field', (_rule, value, schema) => {
    expect(isElicitationValueValid(parseElicitationField('key', schema, true), value)).toBe(true)
  })

  it('returns required fields, fields with a value, and the metadata of the request', () => {
    // Each property stands for one case: a required boolean without a default is sent as false, a
    // default of 0 is sent although it is falsy, and an optional field without a value or with an
    // empty list is left out.
    const properties = {
      agree: { type: 'boolean' },
      count: { type: 'integer', default: 0 },
      mail: {},
      tags: { type: 'array' },
    }
    const params = readElicitation(form({ properties, required: ['agree'] }, { _meta: null }))
    // Narrows the type to a form for the lines below, and fails the test if nothing was read.
    if (params?.mode !== 'form') throw new Error('Not read as a form.')
    expect(buildElicitationAccept(params, { ...initialElicitationValues(params.fields), tags: [] })).toEqual({
      action: 'accept',
      content: { agree: false, count: 0 },
      _meta: null,
    })
  })
})

// The question `open` has no answer. Most agents get no entry for it, while the list format needs
// an entry with an empty list.
it.each([
  ['most agents', undefined, { typed: 'mine', list: ['a', 'b'], overridden: 'new' }],
  [
    'Codex',
    'codex-request-user-input',
    {
      typed: { answers: ['mine'] },
      list: { answers: ['a', 'b'] },
      overridden: { answers: ['new'] },
      open: { answers: [] },
    },
  ],
])('formats answers for %s', (_agent, responseShape, answers) => {
  const questions = ['typed', 'list', 'overridden', 'open'].map((id) => ({ id, question: `${id}?` }))
  const asked = readUserInputForm({ userInputForm: { questions, responseShape } })!
  // Typed text is trimmed and wins over a choice, so ' mine ' replaces 'a'. A text of only spaces
  // counts as none, which leaves the chosen list in place. An override beats both.
  const typed = { typed: ' mine ', list: ' ', overridden: 'old' }
  expect(
    buildUserInputResponse(asked, { typed: 'a', list: ['a', 'b'] }, typed, { overridden: 'new' }),
  ).toEqual({ answers })
})

describe('a plan', () => {
  it('is sent back with its comments in line order, each quoting its lines', () => {
    // These are 15 lines. The second comment covers 14 of them, of which 12 are quoted and 2 are
    // only counted. Its quote contains a fence of three backticks, so it needs a fence of four
    // around it.
    const lines = ['# Plan', '```sh', ...Array.from({ length: 13 }, (_, index) => `step ${index}`)]
    const comments = [
      { id: 'b', startLine: 2, endLine: 15, text: 'Too many. ' },
      { id: 'a', startLine: 1, endLine: 1, text: 'Name it.' },
    ]
    // The plan is joined with Windows line breaks, which must not remain in the quotes. The
    // comments are passed in reverse order, and the spaces around the feedback must disappear.
    expect(buildPlanFeedbackPrompt(lines.join('\r\n'), comments, ' Shorter. ').split('\n\n')).toEqual([
      'Please revise the plan you proposed. My line feedback is anchored to line numbers of that exact plan text, quoted below.',
      'Overall feedback:\nShorter.',
      'Line 1:\n```\n# Plan\n```\nFeedback: Name it.',
      ['Lines 2-15:', '````', ...lines.slice(1, 13), '… (2 more lines)', '````', 'Feedback: Too many.'].join(
        '\n',
      ),
      'Respond with a complete revised plan.',
    ])
  })

  it('is parsed line by line, and code ends only at its own closing fence', () => {
    // The shorter fence inside the longer one is code, and so is the heading after it. The rule
    // made of asterisks must not be taken for a list, and the table row outside the fence is also
    // shown as code.
    const lines = [
      '## Steps',
      '\t - one',
      '* * *',
      '> why',
      '````',
      '```',
      '# no heading',
      '````',
      '| a |',
      '',
    ]
    const blocks = parsePlanMarkdownBlocks(lines)
    expect(blocks.map(({ kind }) => kind).join(' ')).toBe(
      'heading list rule quote fence code code fence code blank',
    )
    expect(blocks[1]).toEqual({ kind: 'list', marker: '•', indent: 1, text: 'one' })
  })
})

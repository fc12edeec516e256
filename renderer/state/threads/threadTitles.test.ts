/*
 * Checks the three steps behind a thread's title separately: joining prompt segments into words,
 * choosing the part of a slash command that deserves a title, and shortening the result to one
 * clean line.
 */
import { expect, it } from 'vitest'
import { makeThreadTitle } from '../../contracts/helpers/makeThreadTitle.ts'
import { promptTitleText, titlePromptFor } from './threadTitles.ts'

// The long prompt is cut after "since", which gives 58 characters plus the ellipsis. The next
// word, "the", would be dropped whole rather than split.
it.each([
  ['the first line that contains words', '\n---\n## Fix the login\nIt fails', 'Fix the login'],
  ['a question about code', '```ts\nlet a = 1\n```\nWhy does this fail?', 'Why does this fail?'],
  ['code without a question', '```ts\nlet a = 1\n```', 'let a = 1'],
  ['words with special characters', '- *.ts and --watch', '*.ts and --watch'],
  [
    'code and links',
    'Fix `cart.ts` as in [**the** docs](https://example.com/docs)',
    'Fix cart.ts as in the docs',
  ],
  ['bold text at the start', '**Bug**: -1 is returned', 'Bug: -1 is returned'],
  ['bold words in a language without spaces', '**修复**购物车', '修复购物车'],
  ['a blank prompt', ' \n', ''],
  [
    'a long prompt, without cutting a word',
    'Please look into why the nightly build takes so long since the last upgrade',
    'Please look into why the nightly build takes so long since…',
  ],
])('creates a thread title from %s', (_name, prompt, title) => {
  expect(makeThreadTitle(prompt)).toBe(title)
})

// The trailing space of "Compare " separates it from the file's base name, because the segments
// are joined without a separator.
it('includes mentioned files in a thread title, but no quotes or attachments', () => {
  const text = promptTitleText('', [
    { kind: 'text', content: 'Compare ' },
    { kind: 'file', path: 'src/app/main.ts' },
    { kind: 'text', content: 'quoted output', selection: true },
    { kind: 'attachment', path: '/tmp/x.png' },
  ])
  expect(text).toBe('Compare main.ts')
})

/**
 * "goal set sail" starts with the same name but has no slash, so it must stay whole. In "/goal set
 * Ship it" the subcommand "set" is skipped, while "/review" is not in this list.
 */
const goal = [{ command: '/goal', argumentSubcommands: ['set'], controlArguments: ['clear'] }]
it.each([
  ['a plain prompt', 'goal set sail', 'goal set sail'],
  ["a command's argument", '/goal Ship it', 'Ship it'],
  ['the text after a subcommand', '/goal set Ship it', 'Ship it'],
  ['nothing of a control command', '/goal clear', ''],
  ['any other command in full', '/review main', '/review main'],
])('the thread title contains %s', (_name, prompt, subject) => {
  expect(titlePromptFor(prompt, goal)).toBe(subject)
})

/*
 * Checks how `layOutMessage` splits a message into lines, fences and pieces. `lay` runs it on a
 * single text and `spell` writes each piece as a short string, so that most expectations can be
 * read as plain text. Tests with chips build their segments by hand.
 */
import { expect, test } from 'vitest'
import { layOutMessage, type MessagePiece } from './layOutMessage.ts'
import type { PromptChip } from './promptChips.ts'

/**
 * Plain text stays bare and everything else stands in braces with its kind. A link's address isn't
 * included, so the cases below check only its label.
 */
const spell = (piece: MessagePiece) =>
  piece.kind === 'chip'
    ? `{${piece.chip.kind}}`
    : piece.kind === 'text'
      ? piece.text
      : `{${piece.kind} ${piece.text}}`
const lay = (text: string) =>
  layOutMessage([{ key: 'text', text }]).map((block) =>
    block.kind === 'fence' ? `{fence ${block.lang}|${block.text}}` : block.pieces.map(spell).join(''),
  )

test('keeps pasted code unchanged, even without a code fence', () => {
  // Contains marks that Markdown would treat as emphasis, a heading, a table or HTML, as well as
  // leading spaces and a tab, all of which must survive.
  const code =
    '  const area = x*2*3 // __dirname\n\n\tif (a < b) { f(**kwargs, *args) }\n# Title\n| a | b |\n$HOME <Button> src/**/*.ts\n'
  // Blocks don't contain their line breaks, so joining them restores the text except for the break
  // at its end.
  expect(lay(code).join('\n')).toBe(code.trimEnd())
})

// The address of a link may contain a pair of parentheses. `arr[i](…)` stays text because its
// bracket directly follows a letter, as in code. A fence that is never closed stays as ordinary
// lines, since the text isn't marked as cut.
test.each([
  ['a **bold word**, a `name`', ['a {strong bold word}, a {code `name`}']],
  ['see [the docs](https://a.dev/b_(c))', ['see {link the docs}']],
  ['arr[i](https://a.dev)', ['arr[i](https://a.dev)']],
  ['Run\n```sh\nls\n  cd\n```\nthen', ['Run', '{fence sh|ls\n  cd}', 'then']],
  ['```\nnever closed', ['```', 'never closed']],
])('splits the message %j into the blocks %j', (text, blocks) => {
  expect(lay(text)).toEqual(blocks)
})

test('shows a mentioned file as a chip within the text, and as plain text within code', () => {
  const file = { kind: 'file', path: 'a.ts' } as const
  // The same file occurs twice, once in a line and once between fence marks. Chips are taken in
  // order, so the second one must be used up by the fence, where it turns into its path.
  const segments = [
    { key: '1', text: '- fix ' },
    { key: '2', chip: file },
    { key: '3', text: ' **now**\n```\n' },
    { key: '4', chip: file },
    { key: '5', text: '\n```' },
  ]
  expect(layOutMessage(segments)).toEqual([
    {
      kind: 'line',
      hang: 2,
      pieces: [
        { kind: 'text', text: '- fix ' },
        { kind: 'chip', chip: file },
        { kind: 'text', text: ' ' },
        { kind: 'strong', text: 'now' },
      ],
    },
    { kind: 'fence', lang: '', text: 'a.ts' },
  ])
})

test('omits the space after a review comment, which would indent the next line', () => {
  // The cast allows a comment with only the field that this test needs.
  const comment = { kind: 'diff_comment', block: { body: 'Why?' } } as PromptChip
  const segments = [
    { key: '1', chip: comment },
    { key: '2', text: ' ' },
    { key: '3', chip: comment },
    { key: '4', text: ' and test it' },
  ]
  // The segment with a single space disappears entirely, and " and test it" loses only its leading
  // space.
  expect(
    layOutMessage(segments).flatMap((block) => (block.kind === 'line' ? block.pieces.map(spell) : [])),
  ).toEqual(['{diff_comment}', '{diff_comment}', 'and test it'])
})

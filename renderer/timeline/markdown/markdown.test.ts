/*
 * Checks the way from a written message to what its reader sees. Some tests call a single stage
 * directly, such as a repair, the splitting into blocks, the search for paths, the highlighting or
 * the gradual reveal. Others render `ItemMarkdownInner` to an HTML string, which `shownHtml` and
 * `shownText` at the end reduce to the parts worth comparing. Many tests are tables, so that a new
 * case is one more row.
 */
import { fromMarkdown } from 'mdast-util-from-markdown'
import { createElement } from 'react'
import { renderToStaticMarkup } from 'react-dom/server'
import { visit } from 'unist-util-visit'
import { describe, expect, it } from 'vitest'
import { parseLocalLinkUrl } from '../../agents/transcript/localLinks.ts'
import { matchProjectPathRef, readPathCandidate } from '../projectPathRef.ts'
import { linkChipLabel } from './chips/linkLabels.ts'
import { ItemMarkdownContext } from '../ItemMarkdownContext.ts'
import { ItemMarkdownInner } from './ItemMarkdownInner.tsx'
import { highlightLines } from './code/highlightLines.ts'
import { splitMarkdownBlocks } from './renderer/splitMarkdownBlocks.ts'
import { linkifyPathRefs } from './renderer/syntaxPlugins.ts'
import { chunkPlainText, splitLongWords } from './text/plainText.ts'
import { completeGrowingBlock } from './text/completeGrowingBlock.ts'
import { repairDoubleBacktickFences, repairLinksToFiles, repairTableRows } from './text/repairs.ts'
import { segmentPlainText } from './text/segmentPlainText.ts'
import { TextReveal } from './text/TextReveal.ts'

// Each row holds a repair, its input and its result, and the `$1` and `$2` in the title count from
// zero. A table needs as many delimiter cells as header cells, so `|:---|---:|` under three
// columns gets a third. A `|` inside code would still split a cell, so it is escaped. The lone `-`
// under `a` is dropped, because Markdown would read the two lines as a heading.
it.each([
  [repairTableRows, '|a|b|c|\n|:---|---:|\n', '|a|b|c|\n| :--- | ---: | --- |\n'],
  [
    repairTableRows,
    '- ```\n  |a|b|\n  |---|\n  ```\n\n|a|b|\n|---|\n',
    '- ```\n  |a|b|\n  |---|\n  ```\n\n|a|b|\n| --- | --- |\n',
  ],
  [repairDoubleBacktickFences, '```js\na\n``\nb\n``', '```js\na\n```\nb\n``'],
  [repairTableRows, '| `a|b` | c |\n', '| `a\\|b` | c |\n'],
  [
    repairLinksToFiles,
    'See [`a.php`](/home/my shop/a.php:3) and _[b](docs/How to.md#L2)_.',
    'See [`a.php`](</home/my shop/a.php:3>) and _[b](<docs/How to.md#L2>)_.',
  ],
  [
    repairLinksToFiles,
    '[`[id]/x.ts`](/my shop/[id]/x.ts), [Make](/my shop/Makefile) and [how](How to.md)',
    '[`[id]/x.ts`](</my shop/[id]/x.ts>), [Make](</my shop/Makefile>) and [how](<How to.md>)',
  ],
  [completeGrowingBlock, 'See [it](file:///ho', 'See it'],
  [completeGrowingBlock, 'See [it](/home/my sh', 'See it'],
  [completeGrowingBlock, 'See [it', 'See it'],
  [completeGrowingBlock, '- **Impor', '- **Impor**'],
  [completeGrowingBlock, 'The **Node', 'The **Node**'],
  [completeGrowingBlock, 'Press **Ctrl**+**K', 'Press **Ctrl**+**K**'],
  [completeGrowingBlock, 'run `npm te', 'run `npm te`'],
  [completeGrowingBlock, 'a\n-', 'a\n'],
  [
    completeGrowingBlock,
    '<details>\n<summary>A</summary>\n\nb',
    '<details>\n<summary>A</summary>\n\nb\n\n</details>',
  ],
])('repairs broken or unfinished Markdown: $1 becomes $2', (repair, text, repaired) => {
  expect(repair(text)).toBe(repaired)
})

// These rows come close to those above but must stay as they are: a table inside a fence, a link
// with a title, or code such as `list[i](a, b.length)` that only looks like a link with spaces in
// its target.
it.each([
  [repairTableRows, '|a \\| b|c|\n|---|---|'],
  [repairTableRows, '```\n|a|b|\n|---|\n```'],
  [repairTableRows, '1. x\n   - y\n     ```\n     |a|b|\n     |---|\n    ```'],
  [repairTableRows, '```\n- x\n      ```\n|a|b|\n|---|\n```'],
  [repairLinksToFiles, '`[a](/my shop/a.php)`, [b](/b.php "B c/d.php"), call[i](and/or so)'],
  [repairLinksToFiles, 'fn[i](x, y/z.length), fn()[i](/a b/, c), m[0][i](x, y/z.length)'],
  [repairLinksToFiles, '[1](see section 3.2), list[i](a, b.length), [c](https://a.dev/c d.md)'],
  [completeGrowingBlock, 'char **argv and __dirname, *args'],
  [completeGrowingBlock, '```js\nconst a = `'],
])('does not change text that needs no repair: $1', (repair, text) => {
  expect(repair(text)).toBe(text)
})

// With `dir="auto"` the browser takes the direction from the text itself. The second case starts
// with an element instead of plain text, and its paragraph needs the attribute just as much.
it.each(['מוכן', '**מוכן**'])('aligns %s by the direction of its script', (text) => {
  expect(renderToStaticMarkup(createElement(ItemMarkdownInner, { text }))).toContain('<p dir="auto">')
})

// A blank line separates blocks only outside of HTML elements, formulas and code. A text with a
// footnote or a link definition stays in one block, because a reference can't be resolved without
// its definition.
it.each([
  ['two paragraphs', 'a\n\nb', 2],
  ['a pattern that looks like a footnote', '`[^a-z]`\n\nb', 2],
  ['an HTML element with blank lines inside', '<div>\n\na\n\n</div>\n\nb', 2],
  ['a self-closing HTML element', '<div/>\n\na', 2],
  ['a formula with blank lines inside', '$$\n\na\n\n$$\n\nb', 2],
  ['dollar signs in code', '```\necho $$\n```\n\na', 2],
  ['a footnote', 'a[^1]\n\n[^1]: b', 1],
  ['a link definition', '[a]\n\n[a]: /b', 1],
])('splits Markdown with %s into $2 blocks', (_name, text, count) => {
  const blocks = splitMarkdownBlocks(text)
  // Joining the blocks must give back the text, so a split that loses or adds a character fails
  // even if the count is right.
  expect([blocks.length, blocks.join('')]).toEqual([count, text])
})

// One case is far too wide and the other far too long, so a limit on rows alone or on columns
// alone would not pass both.
it.each([
  ['columns', 3000, 1],
  ['rows', 3, 2000],
])(
  'shows a table with thousands of %s as plain text, because rendering it would take too long',
  (_what, columns, rows) => {
    const rowOf = (cell: string) => `|${` ${cell} |`.repeat(columns)}`
    const table = [rowOf('``a``'), rowOf('-'), ...Array.from({ length: rows }, () => rowOf('b'))].join('\n')
    const [block = '', after] = splitMarkdownBlocks(`${table}\n\nAfter`)
    // The table is expected inside a fence of three backticks. The double backticks in its header
    // are too short to close that fence. Comparing to `true` keeps thousands of cells out of a
    // failure message.
    expect(block.trimEnd() === `\`\`\`\n${table}\n\`\`\``).toBe(true)
    expect(after).toBe('After')
  },
)

// `src/😀` has 6 UTF-16 units, so the long word has 18,000 and no space at which it could be
// broken.
it('splits a long word without losing or breaking a character', () => {
  const text = `A ${'src/😀'.repeat(3000)} word`
  const pieces = splitLongWords(text)
  expect(pieces.join('')).toBe(text)
  expect(Math.max(...pieces.map(({ length }) => length))).toBeLessThan(1000)
  // `encodeURI` throws on half of a surrogate pair, so this fails if a piece ends in the middle of
  // an emoji.
  expect(pieces.map((piece) => encodeURI(piece)).join('')).toBe(encodeURI(text))
})

// Characters that the parser takes as marks vanish from the rendered text, so each text must come
// back exactly as written. The rows mix globs, shell variables, regular expressions, pointers and
// names with underscores, which all use the characters of emphasis, formulas or links.
it.each([
  'Why does <Button> not render inside <App />, and if x<y then z>w: As<Napi::Object>',
  'char **argv, *args, **kwargs, x*2*3, 2**8 and 2**16',
  'src/**/*.ts and lib/**/*.js, *.ts,*.js, **/*.test.ts finds *.spec.ts, src/**.ts and lib/**.js',
  '__dirname, __init__.py, _layout.tsx, _private_name_ and see [foo',
  '$HOME/bin:$PATH, $user->name, $FOO/$BAR, $5 and $10, kill $$ and $$ again',
  '^[a-z]*$|^\\d+\\.\\d+$ and s/\\(a\\)/\\1/',
  '$HOME/bin, and ^[a-z]*$ or ($_[0], @{$_[1]}) and $FOO=bar, ^(a|b)$',
  'f(x)**2 + g(y)**2, a**b**c, {**a, **b}, src/**, lib/** , a:**:b c:**:d and "**" or "**/api/**"',
  'if (/^[A-Za-z_$][\\w$.-]{0,7}/.test(name)) and int (*bind)(stmt*, int) or /: *(\\S.*)$/ or T *a = (T*)b',
  'C:\\Users\\me\\.config and \\\\server\\share',
  '[note]: careful',
  '[^1]: a note to nothing',
  'handlers[name](event) between ~5 and ~6',
])('shows the plain text “%s” unchanged', (written) => {
  expect(shownText(written)).toBe(written)
})

// Several rows go beyond standard Markdown. In the first, `**` after the full-width colon and
// before a letter could not close bold text by the CommonMark rules, yet it must here. The last
// row keeps the written number 5, where a list would otherwise count on to 3. The expected links
// have no `href`, because `shownHtml` removes most attributes.
it.each([
  ['**注意：**请看https://a.dev/x，谢谢', '<strong>注意：</strong>请看<a>https://a.dev/x</a>，谢谢'],
  [
    '(https://a.dev/b_(c)). **Files**: *one*',
    '(<a>https://a.dev/b_(c)</a>). <strong>Files</strong>: <em>one</em>',
  ],
  [
    '**A**tomicity, **Teil**wort, re**use**d, HTTP**S**',
    '<strong>A</strong>tomicity, <strong>Teil</strong>wort, re<strong>use</strong>d, HTTP<strong>S</strong>',
  ],
  [
    '**Ctrl**+**K**, **get**`()` and Long.**ONE**',
    '<strong>Ctrl</strong>+<strong>K</strong>, <strong>get</strong><code>()</code> and Long.<strong>ONE</strong>',
  ],
  ['**a x**2 b** and ***a** b*', '<strong>a x**2 b</strong> and <em><strong>a</strong> b</em>'],
  ['**Rye** (new)**:** dark', '<strong>Rye</strong> (new)<strong>:</strong> dark'],
  ['snake\\_case, \\*x\\* and <kbd>Ctrl</kbd>', 'snake_case, *x* and <kbd>Ctrl</kbd>'],
  ['![a](https://a.dev/?secret)', '<button>a· a.dev</button>'],
  [
    '<table><tr><td valign="top">a</td></tr></table>',
    '<table><tbody><tr><td style="vertical-align:top">a</td></tr></tbody></table>',
  ],
  [
    '<details>\n<summary>Why <Button> fails</summary>\nMap<string, User> if a <b then\n</details>',
    '<details><summary>Why &lt;Button&gt; fails</summary>Map&lt;string, User&gt; if a &lt;b then</details>',
  ],
  ['2. a\n5. b', '<ol start="2"><li value="2">a</li><li value="5">b</li></ol>'],
])('renders %j as %s', (written, html) => {
  expect(shownHtml(written)).toBe(html)
})

// A `data:` address contains the image itself and needs no request. Loading one from another site
// would send that site the whole address with its query, so neither the Markdown form nor the HTML
// form may produce an image element.
it('shows an embedded image, but loads none from another site without permission', () => {
  const render = (text: string) => renderToStaticMarkup(createElement(ItemMarkdownInner, { text }))
  expect(render('![a](data:image/png;base64,AA==)')).toContain('<img src="data:image/png;base64,AA=="')
  expect(render('![a](https://a.dev/?secret) <img src="https://a.dev/b.png">')).not.toContain('<img')
})

// Relative paths start at the root `/shop`, and `..` may lead above it, as in the last row. The
// path stays percent-encoded, so `a%20b.png` is not decoded on the way.
it.each([
  ['<img src="shots/a%20b.png">', '/shop/shots/a%20b.png'],
  ['![a][shot]\n\n[shot]: shots/a.png', '/shop/shots/a.png'],
  ['![a](~/shots/a.png)', '/~/shots/a.png'],
  ['<img src="../a.png?raw=true">', '/a.png'],
])('loads the image in %j from the file %s', (text, path) => {
  const context = { markdownImageRoot: '/shop', remoteLocalImageUrl: (url: string) => `shown:${url}` }
  const html = renderToStaticMarkup(
    createElement(ItemMarkdownContext, { value: context }, createElement(ItemMarkdownInner, { text })),
  )
  // The capture ends at a quote or a `?`, so only the path is compared and a query plays no part.
  expect(/shown:quorvane-local:\/\/local([^"?]*)/.exec(html)?.[1]).toBe(path)
})

// These are the counterpart to `$5 and $10` above, which must stay text. Formulas made of words,
// or starting with a bracket that closes, must still be recognized.
it.each(['d_{model}', "f'(x^*) = 0", 'O(n log n)', 'S_4^-', ']a, b[', 'speed = distance / time'])(
  'typesets the formula %s',
  (formula) => {
    expect(shownHtml(`About $${formula}$.`)).toContain('<math')
  },
)

it('splits text without breaking a character', () => {
  // The text has 1 + 2 × 2500 = 5001 UTF-16 units. A cut after 4096 would separate the two halves
  // of an emoji, so the first piece ends one unit earlier and 5001 − 4095 = 906 remain.
  expect(chunkPlainText(`a${'😀'.repeat(2500)}`).map(({ length }) => length)).toEqual([4095, 906])
})

// Escapes such as `%20` are decoded, but a `%` that starts no valid escape stays, as in `100%
// da.md`. The line may follow as `:3` or `#L3`, and a Windows path loses the slash before its
// drive letter.
it.each([
  ['[a](/home/jo%20x/%C3%9Cber%20uns.md:3)', { kind: 'file', path: '/home/jo x/Über uns.md', line: 3 }],
  ['[a](</home/jo x/100% da.md>)', { kind: 'file', path: '/home/jo x/100% da.md' }],
  ['[a](file:///home/jo%20x/100%.md#L3)', { kind: 'file', path: '/home/jo x/100%.md', line: 3 }],
  ['[a](file:///C:/code/a.ts)', { kind: 'file', path: 'C:/code/a.ts' }],
])('reads the file path in the link %s: %j', (markdown, target) => {
  // Test both path parsers. The first is used if the host can check whether a path exists, and the second if
  // it can't.
  for (const parsePathRef of [readPathCandidate, (text: string) => matchProjectPathRef(text)]) {
    const tree = fromMarkdown(markdown)
    // Changes the tree in place, so the rewritten addresses are read from the same tree
    // afterwards.
    linkifyPathRefs({ parsePathRef })(tree)
    const urls: string[] = []
    visit(tree, 'link', ({ url }) => void urls.push(url))
    // `toEqual` ignores properties that are undefined, so targets without a line need no `line` in
    // the table.
    expect(urls.map(parseLocalLinkUrl)).toEqual([target])
  }
})

// A space in a path can't be told from the end of the path unless the project's folder is known.
// The folder is given with and without a final slash, and once with backslashes although the text
// uses slashes. In the last row the folder follows a relative path and must not become part of it.
it.each([
  ['See /home/my shop/src/a.ts:3.', '/home/my shop/', '/home/my shop/src/a.ts'],
  ['请看/home/面包 (1)/src/a.ts:3，谢谢', '/home/面包 (1)', '/home/面包 (1)/src/a.ts'],
  ['(C:/My code/a.ts:3)', 'C:\\My code', 'C:/My code/a.ts'],
  ['See src/a.ts:3 of /home/my shop', '/home/my shop', 'src/a.ts'],
])('in the text %j, finds the path of a file in the project %s: %s', (written, folder, path) => {
  const reference = { kind: 'file', path, line: 3 }
  const segments = segmentPlainText(written, folder)
  expect(segments.find(({ kind }) => kind === 'path')).toEqual({ kind: 'path', text: `${path}:3`, reference })

  // The same text also goes through the Markdown tree, and both ways must lead to the same file
  // and line.
  const tree = fromMarkdown(written)
  linkifyPathRefs({ parsePathRef: readPathCandidate, folder })(tree)
  const urls: string[] = []
  visit(tree, 'link', ({ url }) => void urls.push(url))
  expect(parseLocalLinkUrl(urls[0]!)).toEqual(reference)
})

// Here the line number stands after the quoted path, as in Python's tracebacks, and not behind a
// colon.
it("reads the line number in an interpreter's error message", () => {
  const tree = fromMarkdown('File "src/oven.py", line 12, in bake')
  linkifyPathRefs({ parsePathRef: readPathCandidate })(tree)
  const urls: string[] = []
  visit(tree, 'link', ({ url }) => void urls.push(url))
  expect(urls.map(parseLocalLinkUrl)).toEqual([{ kind: 'file', path: 'src/oven.py', line: 12 }])
})

// The address keeps the parenthesis that was opened inside it, while the next one belongs to the
// sentence. The final full stop is likewise not part of the path, and `12-20` becomes a first and
// a last line.
it('finds addresses and paths in plain text', () => {
  expect(segmentPlainText('(https://a.dev/b_(c)). src/a.ts:12-20.')).toEqual([
    { kind: 'text', text: '(' },
    { kind: 'url', text: 'https://a.dev/b_(c)', href: 'https://a.dev/b_(c)' },
    { kind: 'text', text: '). ' },
    {
      kind: 'path',
      text: 'src/a.ts:12-20',
      reference: { kind: 'file', path: 'src/a.ts', line: 12, endLine: 20 },
    },
    { kind: 'text', text: '.' },
  ])
})

it.each([
  ['src/cart.ts(15,21): error TS2322', 'src/cart.ts(15,21)', 'line 15', 15],
  ['File "src/oven.py", line 12, in bake', 'src/oven.py', 'line 12', 12],
  ['(see cart.ts) line 12', 'cart.ts', 'no line', undefined],
])('in %j, finds the path %s and %s', (written, text, _place, line) => {
  const paths = segmentPlainText(written).flatMap((segment) => (segment.kind === 'path' ? segment : []))
  expect(paths.map(({ text, reference }) => [text, (reference as { line?: number }).line])).toEqual([
    [text, line],
  ])
})

describe('links', () => {
  const pull = 'https://github.com/ada/mill/pull/12'
  // The title of a pull request is cut down to its number and subject. `Home` says nothing about
  // the page, so the label is made from the last part of the address, without its dashes,
  // underscore and extension.
  it.each([
    ['Grind finer by ada · Pull Request #12 · ada/mill · GitHub', pull, '#12 · Grind finer'],
    ['Home', 'https://a.dev/getting-started_now.html', 'Getting started now'],
  ])('with the page title %s and the address %s are shown as %s', (title, href, label) => {
    expect(linkChipLabel(title, href)).toBe(label)
  })

  // Without a title the address has to be enough. A commit's 40 characters are shortened to 7, and
  // a merge request gets the `!` that GitLab uses.
  it.each([
    [pull, '#12 · ada/mill'],
    [`https://github.com/ada/mill/commit/${'a'.repeat(40)}`, 'ada/mill@aaaaaaa'],
    ['https://gitlab.com/ada/mill/-/merge_requests/3', '!3 · ada/mill'],
  ])('to %s are shown as %s if the page title is unknown', (href, label) => {
    expect(linkChipLabel(null, href)).toBe(label)
  })
})

it('renders a code block as the Markdown parser does, at any point while it arrives', () => {
  const shown = (text: string) =>
    renderToStaticMarkup(createElement(ItemMarkdownInner, { text, isGrowing: true }))
  // Only the line with four backticks, three spaces before them and one after closes the block.
  // The lines before it fall just short: tildes, two backticks, a fence indented by four spaces,
  // and a fence followed by `js`. The tab, the entity and the backslash must stay as written
  // inside the code.
  const written = '\n  a\tb &amp; <b> \\* `c`\n~~~\n\n ``\n    ```\n````js\n\n   ```` \n\nAfter\n'
  // Going through each length from zero on also covers a closing fence of which only a part has
  // arrived.
  for (let end = 0; end <= written.length; end++) {
    const rest = written.slice(0, end)
    // Code blocks are rendered without the parser. The "x" after the language forces the parser to read the
    // block, and both results must be the same.
    expect(shown(`\`\`\`TS${rest}`)).toBe(shown(`\`\`\`TS x${rest}`))
  }
})

it('reveals a burst of text over several frames, and then stops', () => {
  const reveal = new TextReveal(0)
  reveal.grow(300, 0)
  const lengths: number[] = []
  // The loop ends when `step` reports that it is done. If it never did, the time limit would end
  // the loop after 625 frames, and the check for fewer than 100 would fail.
  for (let now = 0; now < 10_000 && reveal.step(now, 0); now += 16) lengths.push(reveal.shownLength)
  // The sixth frame, 80 ms after the start, must show some of the text but less than half of it.
  expect(lengths[5]).toBeGreaterThan(0)
  expect(lengths[5]).toBeLessThan(150)
  expect(lengths.at(-1)).toBe(300)
  expect(lengths.length).toBeLessThan(100)
})

it('keeps up with a very fast agent, so that little text is left to reveal at the end', () => {
  const reveal = new TextReveal(0)
  for (let frame = 1; frame <= 500; frame++) {
    reveal.grow(frame * 80, frame * 16)
    reveal.step(frame * 16, 0)
  }
  // 80 characters per frame make 40,000 after 500 frames. Less than 1500 may be left, which is
  // what arrives in about 19 frames.
  expect(40_000 - reveal.shownLength).toBeLessThan(1500)
})

it.each([
  [1, 2],
  [3, 3],
  [6, 6],
])('if text arrives every %i frames, reveals it at most %i frames late', (every, framesLate) => {
  const reveal = new TextReveal(0)
  const arrived: number[] = []
  const late: number[] = []
  for (let frame = 0, length = 0; frame < 300; frame++) {
    // Pieces of 3 and 12 characters take turns, so the pace has to be evened out over pieces of
    // unequal size.
    if (frame % every === 0) reveal.grow((length += frame % (2 * every) === 0 ? 3 : 12), frame * 16)
    arrived.push(length)
    reveal.step(frame * 16, 0)
    // Finds the last frame whose text is completely shown and counts the frames since. With text
    // every 3 frames, `arrived` is 3, 3, 3, 15, 15, 15 at frame 5. If 10 characters are shown
    // then, frame 2 is the last complete one, and the text is 3 frames late.
    late.push(frame - arrived.findLastIndex((end) => end <= reveal.shownLength))
  }
  // Leaves out the first 50 frames, so a slower start doesn't count.
  expect(Math.max(...late.slice(50))).toBeLessThanOrEqual(framesLate)
})

it('highlights a growing code block like a complete one, and escapes its HTML', async () => {
  const code = 'a { /* one\n<b> two\n\n*/ color: red }'
  // Each call adds one character, so the later ones continue from lines kept by earlier ones. The
  // comment in the code spans several lines, which only works if the grammar's state is carried
  // along.
  for (let end = 0; end < code.length; end++) await highlightLines(code.slice(0, end), 'css')
  const grown = await highlightLines(code, 'css')
  // The leading space keeps the text from starting with any text kept so far, so it is highlighted
  // from its beginning. It changes only the first line, which both sides leave out.
  expect(grown.slice(1)).toEqual((await highlightLines(` ${code}`, 'css')).slice(1))
  expect(grown[1]).toMatch(/^<span style="color:light-dark\(#\w+,[^>]+>&lt;b> two<\/span>$/i)
})

/** Returns the HTML without icons, plain containers, and most attributes. */
function shownHtml(text: string): string {
  // Removes icons first, with all they contain, while containers lose only their tags. Of the
  // attributes, `start`, `value` and `style` stay, because list numbers and cell alignment depend
  // on them. Custom properties that follow another declaration are cut from the style.
  return renderToStaticMarkup(createElement(ItemMarkdownInner, { text }))
    .replace(/<svg.*?<\/svg>|<\/?(?:div|p|span)\b[^>]*>|\n/g, '')
    .replace(/ (?!start|value|style)[\w-]+="[^"]*"|;--[\w-]+:[^;"]*/g, '')
}

/**
 * Tags are removed before entities are decoded, so a written `<Button>` isn't mistaken for one.
 * `&amp;` comes last, because otherwise `&amp;lt;` would end up as `<` instead of `&lt;`.
 */
const shownText = (text: string) =>
  shownHtml(text)
    .replace(/<[^>]*>/g, '')
    .replaceAll('&lt;', '<')
    .replaceAll('&gt;', '>')
    .replaceAll('&quot;', '"')
    .replaceAll('&amp;', '&')

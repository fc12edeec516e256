/* The prepared texts of the practice agent. */

/** Puts a text into a code fence, which is longer than any fence within. */
export function fenced(info: string, body: string): string {
  const fence = '`'.repeat(Math.max(2, ...(body.match(/`+/g) ?? []).map(({ length }) => length)) + 1)
  return `${fence}${info}\n${body.trim()}\n${fence}`
}

export const SOURCE_BEFORE = `export async function retry<T>(work: () => Promise<T>): Promise<T> {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await work()
    } catch (error) {
      if (attempt === 3) throw error
    }
  }
}
`

export const SOURCE_AFTER = `import { wait } from './wait.ts'\n\n${SOURCE_BEFORE.replace(
  'throw error\n',
  'throw error\n      await wait(100 * 2 ** attempt)\n',
)}`

export const MARKDOWN = `# Retrying requests

A request can fail for reasons that pass. **Retry** those, *never* the others, and ~~hope~~ measure. The function is \`retry()\`; [README.md](README.md) and \`README.md:1\` lead to a file, [this link](https://example.com/) to the web.[^1]

Agents also write code as plain words: retry<T> returns Promise<T>, <Button> calls it, **/*.test.ts finds its tests, and $HOME/bin, C:\\Users\\me, char **argv and ^[a-z]*$ mean what they say. 等待时间每次加倍。 وهكذا ينجح الطلب.

## What to do

1. Decide what is safe to repeat
   - reads always are
   - writes only with a key
2. Wait longer each time

- [x] Limit the attempts
- [ ] Add some jitter

> A retry without a limit is an attack on your own server.

### The numbers

| Attempt | Wait | Outcome |
| :-- | --: | :-: |
| first | 0 ms | usually enough |
| second | 200 ms | **most** of the rest |
| third | 400 ms | \`throw\` |

${fenced('ts', SOURCE_AFTER)}

${fenced('diff', '@@ -7 +7 @@\n-      await wait(100)\n+      await wait(100 * 2 ** attempt)')}

${fenced('sh', 'npm test -- --reporter=verbose --testNamePattern="waits twice as long after each attempt and gives up after the third"')}

${fenced('mermaid', 'flowchart LR\n  Send --> Failed{Failed?}\n  Failed -- no --> Done\n  Failed -- yes --> Wait --> Send')}

---

That is all there is to it.

[^1]: Footnotes work too.
`

export const MATH = String.raw`The wait before attempt $n$ is $w_n = w_0 \cdot 2^n$, so all waits together take

$$
\sum_{n=0}^{k-1} w_0 \, 2^n = w_0 \left( 2^k - 1 \right)
$$

If one attempt fails with probability \(p\), the expected number of attempts is

\[
E = \frac{1 - p^k}{1 - p}
\]
`

export const REASONING = `**Weighing the retries**

Retrying at once would hit a server that is already struggling. Waiting a fixed time is better, but all clients would come back together.

**Choosing a limit**

Doubling the wait spreads them out. Three attempts cover short outages without keeping anyone waiting for long.`

export const PLAN = `# Retry failed requests

## Steps

1. Add \`src/wait.ts\`
2. Wait between attempts in \`src/retry.ts\`
   - twice as long each time
   - three attempts at most
3. Test it with a fake clock

${fenced('ts', 'await wait(100 * 2 ** attempt)')}

> Writes are left alone: they are not safe to repeat.
`

const times = (a: unknown, b: unknown) => ({ op: 'multiply', args: [a, b] })
const monthly = times({ input: 'seats' }, { input: 'price' })
const dollars = { style: 'currency', currency: 'USD' }
const quarters = ['Q1', 'Q2', 'Q3', 'Q4']
const summed = (share: number) => quarters.map((_, index) => times(monthly, 3 * (index + 1) * share))

const COST_VISUAL = {
  description: 'Move the sliders: every figure follows.',
  layout: 'dashboard',
  inputs: [
    { id: 'seats', label: 'Seats', min: 1, max: 100, step: 1, value: 12 },
    { id: 'price', label: 'Price per seat', min: 5, max: 50, step: 5, value: 20 },
  ],
  blocks: [
    {
      type: 'outputs',
      items: [
        { label: 'Each month', value: monthly, format: dollars },
        { label: 'Each year', value: times(monthly, 12), format: dollars },
        { label: 'Saved by paying yearly', value: 0.2, format: { style: 'percent' } },
      ],
    },
    {
      type: 'tabs',
      tabs: ['bar', 'line'].map((kind) => ({
        id: kind,
        label: kind === 'bar' ? 'Bars' : 'Lines',
        blocks: [
          {
            type: 'chart',
            kind,
            title: 'Spent so far',
            labels: quarters,
            format: dollars,
            series: [
              { label: 'Paid monthly', values: summed(1) },
              { label: 'Paid yearly', values: summed(0.8) },
            ],
          },
        ],
      })),
    },
    {
      type: 'table',
      title: 'Plans',
      columns: [{ label: 'Plan' }, { label: 'Each month', format: dollars }],
      rows: [
        ['Basic', monthly],
        ['Team', times(monthly, 1.5)],
        ['Company', times(monthly, 2.5)],
      ],
    },
    { type: 'text', title: 'Note', text: 'Prices are made up.\nTaxes are left out.' },
    {
      type: 'checklist',
      title: 'Before buying',
      items: [
        { id: 'count', label: 'Count the seats', checked: true },
        { id: 'ask', label: 'Ask the team' },
      ],
    },
    {
      type: 'diagram',
      title: 'Approval',
      direction: 'horizontal',
      nodes: [
        { id: 'request', label: 'Request' },
        { id: 'review', label: 'Review', detail: 'Two days at most', tone: 'accent' },
        { id: 'buy', label: 'Buy', tone: 'success' },
        { id: 'drop', label: 'Drop it', tone: 'danger' },
      ],
      edges: [
        { from: 'request', to: 'review' },
        { from: 'review', to: 'buy', label: 'yes' },
        { from: 'review', to: 'drop', label: 'no' },
      ],
    },
  ],
}

export const NATIVE_VISUAL = `Here is what the seats would cost.

${fenced('quorvane-visual-v2 Cost of seats', JSON.stringify(COST_VISUAL))}

Your settings stay when you come back.
`

const COUNTER_PAGE = `
<style>
  button { font: inherit; padding: 6px 14px; border: 0; border-radius: 8px; background: var(--accent); color: var(--accent-foreground); }
  a { color: var(--accent); }
</style>
<p>Pressed <output id="count">0</output> times.</p>
<button onclick="count.value++">Press me</button>
<p><a href="https://example.com/">A link that leaves the page</a></p>`

export const HTML_VISUAL = `This page runs in a frame of its own.

${fenced('quorvane-html-v1 Counter', COUNTER_PAGE)}

It follows the theme.
`

export function longSection(number: number): string {
  const extras = [
    '- Keep each step small\n- Run the tests after it\n- Commit what works',
    fenced('ts', SOURCE_BEFORE),
    '| Step | Minutes |\n| --- | --: |\n| Read | 10 |\n| Change | 5 |\n| Test | 15 |',
  ]
  return `## Section ${number}

A long answer arrives word by word, and the page should stay calm while it does. Scroll up, and it leaves you where you are; go back to the end, and it follows again. Some words are **bold**, some are \`code\`, and most are only here to fill the line.

${extras[number % extras.length]}

`
}

/*
 * Fills a simulated repository with one big pull request and what surrounds it: a commit,
 * comments, review threads, labels and CI runs. The branch name connects the commit, the pull
 * request and the newest run, so the commit is made first. Everything is derived from an index by
 * remainders, so the content is the same each time and only the dates move with the clock. The
 * given repository is changed in place.
 */
import type { ForgeRepository } from '../../host/testing/forge/repository.ts'

/* A pull request as in a large old project: forty files, and many people whom the viewer doesn't know. */

const HEAD = 'feature/typed-modules#2'
const ago = (hours: number) => new Date(Date.now() - hours * 3_600_000).toISOString()
/**
 * Passes only the index to `make`, so that a function such as `comment` can be given directly.
 */
const times = <T>(count: number, make: (index: number) => T) =>
  Array.from({ length: count }, (_, index) => make(index))
const padded = (index: number) => String(index).padStart(2, '0')
/**
 * Only the folder is padded: index 7 gives `m07` but `OrderSummary7.test.tsx`.
 */
const modulePath = (index: number) =>
  `src/modules/m${padded(index)}/components/OrderSummary/OrderSummary${index}.test.tsx`
const LARGE_FILE = 'src/generated/schema.graphql.ts'

const SAID = [
  'Promise<Array<Order>> would be clearer than `any` here, no?',
  '```suggestion\n  render(<OrderSummary orders={[]} />)\n```\nsee **/*.test.tsx and $HOME/.config',
  '> Should <Button> stay?\n\nYes: &nbsp;entities &amp; tags like <T> are fine. cc @linus-of-the-harbour #1',
  '这里需要处理空数组。',
  'هل يمكن حذف هذا السطر؟',
  'LGTM :shipit: 🎉\n\n<details><summary>Log</summary>\n\n```\nC:\\build\\out> FAIL\n```\n</details>',
]
/** The people in the pull request. The empty login stands for a deleted account. */
const STRANGERS = [
  'octo-contributor',
  'renovate[bot]',
  'a-very-long-login-of-a-colleague-from-afar',
  'li-wei',
  '',
]

export function addRoughPullRequest(bakery: ForgeRepository): void {
  const source = (index: number, type: string) =>
    [
      `import { render } from '../../../../testing/render.ts'`,
      '',
      `export function orderSummary${index}<T extends string>(orders: ${type}) {`,
      ...times(20, (line) => `  render(<Line order={orders[${line}]} />) // ${line}`),
      '}\n',
    ].join('\n')
  const files = Object.fromEntries(times(38, (index) => [modulePath(index), source(index, 'Array<T>')]))
  const schema = times(6000, (line) => `export type Field${line} = Map<string, Array<Field${line % 97}>>\n`)
  bakery.commit(
    HEAD,
    'Type the modules',
    { ...files, [LARGE_FILE]: schema.join(''), 'docs/Überblick (neu).md': '# Überblick\n' },
    'Octo Contributor',
  )
  // Five authors and six texts only repeat as a pair after 30 comments. Index 4 is by the deleted
  // account, and every fourth comment, from index 0, has reactions. A higher index is newer, and
  // all dates lie between the pull request's creation and its last update.
  const comment = (index: number) => ({
    id: bakery.nextId('C'),
    author: STRANGERS[index % STRANGERS.length]!,
    body: SAID[index % SAID.length]!,
    createdAt: ago(400 - index),
    reactions: index % 4 ? [] : [{ content: 'EYES', by: ['li-wei', 'octo-contributor'] }],
  })
  const pullRequest = bakery.open({
    number: 1204,
    title: 'feat(orders)!: return Promise<Array<Order>> from every module & drop `any`',
    body: 'Fixes #17, **closes** team/tides#3.\n\n<!-- Describe your change -->\n\n| Before | After |\n| -- | -- |\n| any | Array<Order> |\n\nRun `npm test -- "**/*.test.tsx"` with $HOME set; <Button> stays.',
    head: HEAD,
    author: 'octo-contributor',
    createdAt: ago(500),
    updatedAt: ago(300),
    labels: ['bug', ...times(12, (index) => `area: module ${index * 9}`)],
    comments: times(25, comment),
  })
  pullRequest.threads.push(
    ...times(30, (index) => ({
      id: bakery.nextId('T'),
      path: index === 7 ? LARGE_FILE : modulePath(index),
      line: index === 7 ? 5500 : 4 + (index % 15),
      side: 'RIGHT' as const,
      isResolved: index % 5 === 4,
      isOutdated: index % 6 === 5,
      comments: times(1 + (index % 4), (reply) => comment(index + reply)),
    })),
  )
  // The colour needs six hex digits, so short ones are padded: index 14 gives 506723, which is
  // `07bb63`. These names include the twelve `area` labels of the pull request, which end at
  // module 99.
  bakery.labels.push(
    ...times(127, (index) => ({
      id: `L_${bakery.name}_area_${index}`,
      name: `area: module ${index}`,
      color: ((index * 1_234_567) % 0xffffff).toString(16).padStart(6, '0'),
    })),
  )
  addRuns(bakery)
}

/** Adds sixty CI runs. Only the newest belongs to the pull request's last commit. */
function addRuns(bakery: ForgeRepository): void {
  const newest = bakery.run(HEAD, 'Tests', { unit: 'success', 'browser (ubuntu-24.04, node 24)': 'failure' })
  const older = times(59, (index) => {
    const id = 8000 + index
    const at = ago(900 - index)
    // Copies the newest run and replaces what must differ. The made-up `head_sha` ties no old run
    // to the branch's commit, and `id * 100 + number` keeps job ids unique for up to 100 jobs in a
    // run.
    return {
      ...newest,
      id,
      run_number: index + 1,
      display_title: `fix(m${padded(index)}): accept Array<Order | undefined>`,
      head_sha: id.toString(16).padStart(40, '0'),
      conclusion: index % 7 ? 'success' : 'failure',
      created_at: at,
      run_started_at: at,
      updated_at: at,
      html_url: `${bakery.url}/actions/runs/${id}`,
      jobs: newest.jobs.map((job, number) => ({ ...job, id: id * 100 + number })),
    }
  })
  // Puts the old runs before those already in the list, with the oldest first.
  bakery.runs.unshift(...older)
}

/*
 * Writes a small Node script named `gh` that opens and finds pull requests without a network. The
 * script and the returned function share one JSON file, to which each creation appends its input.
 * A pull request's number is its position in that file plus 7, so the second one is 8.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

type Created = { headRefName: string; baseRefName: string; title: string; body: string; draft: boolean }

/**
 * Puts a `gh` into a folder that is signed in to github.com and opens pull requests there, from number 7 on. It refuses
 * one with the title "refused". Answers a function that lists what it has opened.
 */
export function installStandInGh(folder: string): () => Created[] {
  const file = join(folder, 'pull-requests.json')
  // The paths are filled in now, while the rest runs later in a process of its own. The script
  // itself must avoid backticks and `${`, which this template would interpret.
  const program = `#!${process.execPath}
const { existsSync, readFileSync, writeFileSync } = require('node:fs')
const file = ${JSON.stringify(file)}
const fail = (message) => { console.error('gh: ' + message); process.exit(1) }
const answer = (data) => console.log(JSON.stringify({ data }))
const opened = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : []
const summary = (one) => ({
  number: opened.indexOf(one) + 7, isDraft: one.draft, title: one.title, url: 'https://github.com/pull', headRefOid: 'abc',
  baseRefName: one.baseRefName, isCrossRepository: false, viewerDidAuthor: true, updatedAt: '2026-01-01T00:00:00Z',
})
const command = process.argv.slice(2).join(' ')
if (command === 'auth status') console.log('Logged in to github.com account ada')
else if (command !== 'api graphql --input -' || process.env.GH_HOST !== 'github.com') fail('unknown command')
else {
  const { input, head, base } = JSON.parse(readFileSync(0, 'utf8')).variables
  if (input?.title === 'refused') fail('No commits between the branches')
  if (input) writeFileSync(file, JSON.stringify(opened.push(input) && opened))
  const nodes = opened.filter((one) => one.headRefName === head && one.baseRefName === base).map(summary)
  answer(input ? { createPullRequest: { pullRequest: summary(input) } } : { repository: { id: 'R1', pullRequests: { nodes } } })
}
`
  writeFileSync(join(folder, 'gh'), program, { mode: 0o755 })
  // Reads the file on every call, so the list is current. Until something is opened, there is no
  // file.
  return () => (existsSync(file) ? (JSON.parse(readFileSync(file, 'utf8')) as Created[]) : [])
}

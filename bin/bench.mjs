#!/usr/bin/env node
// npm run bench [name …]: runs the benchmarks in bench/ whose name contains one of the words. Without words,
// runs all except those that only run on request.
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { ensureInstalled, requireNode, root, runTool } from './tools.mjs'

requireNode()
ensureInstalled()
process.env.QUORVANE_AS_SHIPPED = '1'
const wanted = process.argv.slice(2)
const files = readdirSync(join(root, 'bench')).filter((file) => file.endsWith('.bench.ts'))
const ON_REQUEST = ['soak.bench.ts', 'kills.bench.ts', 'agentsPage.bench.ts']
const chosen = files.filter((file) =>
  wanted.length ? wanted.some((word) => file.includes(word)) : !ON_REQUEST.includes(file),
)
let code = 0
for (const file of chosen) {
  console.log(`\n${file.replace('.bench.ts', '')}`)
  code = (await runTool('tsx', ['--expose-gc', `bench/${file}`])) || code
}
process.exit(code)

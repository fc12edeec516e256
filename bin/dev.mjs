#!/usr/bin/env node
// npm run dev: the client with hot reload, against the host that `npm start -- --no-open` runs.
import { ensureInstalled, requireNode, runTool } from './tools.mjs'

requireNode()
ensureInstalled()
process.exit(await runTool('vite', process.argv.slice(2)))

#!/usr/bin/env node
// npm start: installs and builds what is missing, then becomes the local host and its desktop shell.
import { pathToFileURL } from 'node:url'
import { join } from 'node:path'
import { ensureInstalled, requireNode, root } from './tools.mjs'

requireNode()
ensureInstalled()
const { ensureBuilt } = await import('./build.mjs')
await ensureBuilt()
await import(pathToFileURL(join(root, 'dist/host/main.js')).href)

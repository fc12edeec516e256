#!/usr/bin/env node
// npm run pack: packs everything that runs into one file for `npm install -g`, and prints its name.
import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { ensureBuilt } from './build.mjs'
import { fail, requireNode, root, run } from './tools.mjs'

requireNode()
await ensureBuilt()
const folder = mkdtempSync(join(tmpdir(), 'quorvane-pack-'))
try {
  cpSync(join(root, 'dist', 'host', 'package'), folder, { recursive: true })
  for (const part of ['host', 'client'])
    cpSync(join(root, 'dist', part), join(folder, 'dist', part), { recursive: true })
  const code = await run('npm', ['pack', folder, '--pack-destination', join(root, 'dist'), '--silent'])
  if (code !== 0) fail('npm could not pack it, and said why above.')
} finally {
  rmSync(folder, { recursive: true, force: true })
}

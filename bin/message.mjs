#!/usr/bin/env node
// npm run message -- <folder> "<English>" ["<context>"]: adds a text to a folder's catalog and prints its id.
import { generateMessageId } from '@lingui/message-utils/generateMessageId'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fail, root } from './tools.mjs'

const [folder, text, context] = process.argv.slice(2)
if (!folder || !text) fail('Usage: npm run message -- <folder> "<English text>" ["<context>"]')
if (!existsSync(join(root, 'renderer', folder))) fail(`There is no folder renderer/${folder}.`)

const file = join(root, 'locales', 'en', `${folder}.json`)
const messages = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {}
// The library's ids are plain base64; ours also stand in addresses and file names.
const id = generateMessageId(text, context).replaceAll('+', '-').replaceAll('/', '_')
const shared = JSON.parse(readFileSync(join(root, 'locales', 'en', 'given.json'), 'utf8'))
if (shared[id] !== undefined) {
  if (shared[id] !== text) console.error(`This text is already worded for everybody: ${shared[id]}`)
} else if (messages[id] !== text) {
  messages[id] = text
  const sorted = Object.fromEntries(Object.entries(messages).sort(([a], [b]) => (a < b ? -1 : 1)))
  writeFileSync(file, `${JSON.stringify(sorted, null, 2)}\n`)
}
console.log(id)

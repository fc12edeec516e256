#!/usr/bin/env node
// Compares the message ids that the code uses with those the English catalogs have.
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { root } from './tools.mjs'

const locales = join(root, 'locales')
const english = new Map()
/**
 * Problems are collected instead of thrown, so one run reports them together.
 */
const problems = []
const readCatalogs = (code) =>
  readdirSync(join(locales, code))
    .filter((file) => file.endsWith('.json'))
    .map((file) => [file, JSON.parse(readFileSync(join(locales, code, file), 'utf8'))])

for (const [file, messages] of readCatalogs('en')) {
  for (const [id, text] of Object.entries(messages)) {
    const known = english.get(id)
    // The same id may be in several files, as long as its text is the same.
    if (known && known.text !== text) problems.push(`${id} has two texts, in ${known.file} and ${file}`)
    english.set(id, { text, file })
  }
}

// Messages that have a key are worded in keys.json, and can be looked up by their ids all the same.
const keyIds = readFileSync(join(root, 'renderer/frame/text/messageCatalogIds.ts'), 'utf8')
// Matches entries such as `'common.save': { id: 'aB3_x9' }`.
for (const [, key, id] of keyIds.matchAll(/'([\w.]+)': \{ id: '([\w-]{6})' \}/g)) {
  const known = english.get(id)
  if (known) problems.push(`${id} is worded twice, in ${known.file} and as ${key} in keys.json`)
  // The id gets the text of its key, so code can use either. This needs the catalogs to be read
  // first.
  english.set(id, english.get(key))
}

/**
 * Walks the folder and its subfolders, and leaves out test files, so ids used there aren't
 * checked.
 */
function* sources(folder) {
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name)
    if (entry.isDirectory()) yield* sources(path)
    else if (/\.tsx?$/.test(entry.name) && !/\.test\./.test(entry.name)) yield path
  }
}

// Every way of naming a message in code: t('id'), text('id'), message('id') and `…MessageId: 'id'`.
const uses = /(?:\b(?:t|text|message)\(\s*|MessageId:\s*)'([A-Za-z0-9_-]{6}|[a-z]+(?:\.[A-Za-z0-9]+)+)'/g
for (const path of sources(join(root, 'renderer'))) {
  for (const [, id] of readFileSync(path, 'utf8').matchAll(uses)) {
    if (!english.has(id))
      problems.push(`${path.slice(root.length + 1)} uses ${id}, which has no English text`)
  }
}

/**
 * The names are sorted because translations may order them differently: `{count} of {total}` and
 * `{total}: {count}` both give `count,total`. A name that occurs twice is listed twice.
 */
const placeholders = (text) =>
  [...text.matchAll(/\{\s*(\w+)/g)]
    .map((match) => match[1])
    .sort()
    .join()
for (const code of existsSync(locales) ? readdirSync(locales) : []) {
  if (code === 'en') continue
  for (const [file, messages] of readCatalogs(code)) {
    const source = JSON.parse(readFileSync(join(locales, 'en', file), 'utf8'))
    // Goes through the ids of both languages to find missing and leftover ones. If English has a
    // and b, and the other has b and c, then a is lacking, c is extra, and only b has its
    // placeholders compared.
    for (const id of new Set([...Object.keys(source), ...Object.keys(messages)])) {
      if (!(id in messages)) problems.push(`${code}/${file} lacks ${id}: ${source[id]}`)
      else if (!(id in source)) problems.push(`${code}/${file} has ${id}, which English lacks`)
      else if (placeholders(messages[id]) !== placeholders(source[id]))
        problems.push(`${code}/${file}: ${id} has other placeholders than English`)
    }
  }
}

for (const line of problems.slice(0, 40)) console.error(line)
// With 43 problems, 40 are printed and this line says that 3 more exist.
if (problems.length > 40) console.error(`… and ${problems.length - 40} more`)
// The exit code lets a calling script stop when there are problems.
process.exit(problems.length ? 1 : 0)

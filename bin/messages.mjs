#!/usr/bin/env node
// npm run messages: writes the catalogs for translators. `check [folder…]` only looks for mistakes in texts;
// `reword <id> "<English>" …` changes the English of a given id.
import { existsSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { register } from 'tsx/esm/api'
import { fail, root } from './tools.mjs'

register()
const { problemOfText, problemsOfTranslation } = await import('./texts/checkTexts.ts')
const { englishCatalog, LOCALES, readCatalog } = await import('./texts/englishCatalog.ts')
const { findTexts, IMPORTS_TEXTS } = await import('./texts/findTexts.ts')

const catalog = englishCatalog()
const languages = readdirSync(LOCALES).filter((name) => name !== 'en' && !name.includes('.'))
const readIfThere = (path) => (existsSync(join(LOCALES, path)) ? readCatalog(path) : {})

const [command = 'write', ...rest] = process.argv.slice(2)
if (command === 'write') writeForTranslators()
else if (command === 'check') check(rest.length > 0 ? rest : ['renderer'])
else if (command === 'reword') reword(rest)
else fail(`Unknown command: ${command}. There are write, check and reword.`)

function writeForTranslators() {
  const { messages } = readSources(['renderer'])
  writeCatalog('source.json', messages)
  for (const code of languages) {
    for (const [file, source] of Object.entries({ 'messages.json': messages, 'keys.json': catalog.keys })) {
      const open = Object.fromEntries(Object.keys(source).map((id) => [id, '']))
      writeCatalog(`${code}/${file}`, { ...open, ...readIfThere(`${code}/${file}`) })
    }
  }
  console.log(`${Object.keys(messages).length} texts are in locales/source.json.`)
}

function check(folders) {
  const { messages, problems } = readSources(folders)
  const english = { ...catalog.keys }
  for (const [id, message] of Object.entries(messages)) english[id] = message.english
  for (const path of languages.flatMap((code) => [`${code}/messages.json`, `${code}/keys.json`])) {
    problems.push(
      ...problemsOfTranslation(readIfThere(path), english).map((line) => `locales/${path}: ${line}`),
    )
  }
  if (problems.length > 0) fail(problems.join('\n'))
}

function reword(pairs) {
  if (pairs.length === 0 || pairs.length % 2) fail('Usage: npm run reword -- <id> "<English>" …')
  const keyIds = readFileSync(join(root, 'renderer/frame/text/messageCatalogIds.ts'), 'utf8')
  const given = readCatalog('en/given.json')
  for (let index = 0; index < pairs.length; index += 2) {
    const id = pairs[index]
    if (!/^[\w-]{6}$/.test(id)) fail(`${id} is not an id.`)
    if (keyIds.includes(`'${id}'`)) fail(`${id} belongs to a message key: use the key, worded in keys.json.`)
    given[id] = pairs[index + 1]
  }
  writeCatalog('en/given.json', given)
}

function readSources(folders) {
  const messages = {}
  const problems = []
  for (const path of folders.flatMap(sourcesIn)) {
    const code = readFileSync(join(root, path), 'utf8')
    if (!IMPORTS_TEXTS.test(code)) continue
    const report = (start, problem) =>
      problems.push(`${path}:${code.slice(0, start).split('\n').length}: ${problem}`)
    const { texts, misuses } = findTexts(path, code)
    for (const { start, problem } of misuses) report(start, problem)
    for (const text of texts) {
      const { english, context, start } = text
      const problem = problemOfText(text, catalog)
      if (problem) report(start, problem)
      if (Object.hasOwn(catalog.keys, english)) continue
      const id = catalog.idOf(english, context)
      const message = (messages[id] ??= { english, context, files: [] })
      if (message.english !== english)
        report(start, `${id} is also the id of "${message.english}": add a context`)
      if (!message.files.includes(path)) message.files.push(path)
    }
  }
  return { messages, problems }
}

function sourcesIn(path) {
  const files = /\.tsx?$/.test(path) ? [''] : readdirSync(join(root, path), { recursive: true })
  return files.map((file) => join(path, file)).filter((file) => /(?<!\.test)\.tsx?$/.test(file))
}

function writeCatalog(path, entries) {
  const sorted = Object.fromEntries(Object.entries(entries).sort(([a], [b]) => (a < b ? -1 : 1)))
  // A running build may read it at any moment, and must not meet half a file.
  const draft = join(LOCALES, `${path}.${process.pid}`)
  writeFileSync(draft, `${JSON.stringify(sorted, null, 2)}\n`)
  renameSync(draft, join(LOCALES, path))
}

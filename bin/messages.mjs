#!/usr/bin/env node
// npm run messages: writes the texts for translators, and counts the missing translations of each language.
//
// - `open <language> [folder…]` lists the texts without a translation.
// - `tidy <language>` merges a language's files, and drops translations whose English text was removed.
// - `check [folder…]` only looks for mistakes in texts.
// - `reword <id> "<new English>" …` keeps the translations of texts whose English has changed in the code.
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { register } from 'tsx/esm/api'
import { fail, root } from './tools.mjs'

register()
const { problemOfText, problemsOfTranslations } = await import('./texts/checkTexts.ts')
const { deriveId, englishCatalog, LOCALES, readCatalog } = await import('./texts/englishCatalog.ts')
const { readHostTexts } = await import('./texts/findHostTexts.ts')
const { findTexts, IMPORTS_TEXTS } = await import('./texts/findTexts.ts')
const { readTranslations, translatedLanguages, translationFiles } = await import('./texts/translations.ts')

const KEYS = 'locales/en/keys.json'
const catalog = englishCatalog()

const [command = 'write', ...rest] = process.argv.slice(2)
if (command === 'write') write()
else if (command === 'tidy') tidy(rest[0])
else if (command === 'open') listOpen(rest[0], rest.slice(1))
else if (command === 'check') check(rest.length > 0 ? rest : ['renderer'])
else if (command === 'reword') reword(rest)
else fail(`Unknown command: ${command}. There are write, tidy, open, check and reword.`)

function write() {
  const { messages } = readSources(['renderer'])
  writeJson('source.json', messages)
  console.log(`${Object.keys(messages).length} texts are in locales/source.json.`)
  for (const language of translatedLanguages()) {
    const translations = readTranslations(language)
    const open = Object.keys(messages).filter((id) => !translations[id])
    console.log(`${language}: ${open.length} open`)
  }
  reportProblems(messages, [])
}

/**
 * Merges a language's files into one, and drops translations whose English text was removed or changed.
 * Changes no other language, since other translators may be working on theirs.
 */
function tidy(language) {
  if (!translatedLanguages().includes(language)) fail('Usage: npm run messages -- tidy <language>')
  const { messages } = readSources(['renderer'])
  const files = translationFiles(language)
  const translations = Object.entries(readTranslations(language)).filter(([, text]) => text)
  const current = translations.filter(([id]) => Object.hasOwn(messages, id))
  writeCatalog(`${language}/messages.json`, Object.fromEntries(current))
  for (const file of files) if (file !== 'messages.json') rmSync(join(LOCALES, language, file))
  const dropped = translations.length - current.length
  if (dropped > 0) console.log(`${dropped} dropped, because their English is gone or has changed.`)
  console.log(`${Object.keys(messages).length - current.length} open`)
  reportProblems(messages, [], [language])
}

/** Prints the untranslated texts as lines of a catalog, grouped by the file that shows them. */
function listOpen(language, folders) {
  if (!language) fail('Usage: npm run messages -- open <language> [folder…]')
  const translations = readTranslations(language)
  let place
  for (const [id, { english, context, files }] of Object.entries(readSources(['renderer']).messages)) {
    const isAsked = folders.length === 0 || folders.some((folder) => files[0].startsWith(folder))
    if (!isAsked || translations[id]) continue
    if (place !== files[0]) console.log(`\n// ${(place = files[0])}`)
    console.log(`${JSON.stringify(id)}: ${JSON.stringify(english)},${context ? ` // ${context}` : ''}`)
  }
}

function check(folders) {
  const { messages, problems } = readSources(folders)
  reportProblems(messages, problems)
}

function reportProblems(messages, problems, languages = translatedLanguages()) {
  const english = Object.fromEntries(Object.entries(messages).map(([id, message]) => [id, message.english]))
  for (const language of languages) {
    const found = problemsOfTranslations(readTranslations(language), english, language)
    problems.push(...found.map((problem) => `locales/${language}: ${problem}`))
  }
  if (problems.length > 0) fail(problems.join('\n'))
}

function reword(pairs) {
  if (pairs.length === 0 || pairs.length % 2) fail('Usage: npm run reword -- <id> "<new English>" …')
  const keyIds = readFileSync(join(root, 'renderer/frame/text/messageCatalogIds.ts'), 'utf8')
  const sources = existsSync(join(LOCALES, 'source.json')) ? readCatalog('source.json') : {}
  const given = readCatalog('en/given.json')
  const moves = []
  for (let index = 0; index < pairs.length; index += 2) {
    const [id, english] = pairs.slice(index, index + 2)
    if (!/^[\w-]{6}$/.test(id)) fail(`${id} is not an id.`)
    if (keyIds.includes(`'${id}'`)) fail(`${id} belongs to a message key: use the key, worded in keys.json.`)
    const isGiven = Object.hasOwn(given, id)
    moves.push([isGiven ? deriveId(given[id]) : id, deriveId(english, sources[id]?.context)])
    if (isGiven) given[id] = english
  }
  writeCatalog('en/given.json', given)
  for (const language of translatedLanguages()) {
    const translations = readTranslations(language)
    for (const [from, to] of moves) if (translations[from]) translations[to] ??= translations[from]
    writeCatalog(`${language}/messages.json`, translations)
  }
}

/** Returns the texts in the order of their files, so that the texts of a screen are next to each other. */
function readSources(folders) {
  const messages = {}
  const problems = []
  const englishByLookUpId = new Map()
  const add = (english, context, file) => {
    const message = (messages[deriveId(english, context)] ??= { english, context, files: [] })
    if (!message.files.includes(file)) message.files.push(file)
    return message.english === english
  }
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
      const other = englishByLookUpId.get(id) ?? english
      englishByLookUpId.set(id, other)
      if (!add(english, context, path) || other !== english)
        report(start, `${id} is also the id of "${other}": add a context`)
    }
  }
  for (const [english, path] of readHostTexts()) add(english, undefined, path)
  for (const english of Object.values(catalog.keys)) add(english, undefined, KEYS)
  return { messages, problems }
}

function sourcesIn(path) {
  const files = /\.tsx?$/.test(path) ? [''] : readdirSync(join(root, path), { recursive: true })
  const paths = files.map((file) => join(path, file)).filter((file) => /(?<!\.test)\.tsx?$/.test(file))
  return paths.sort()
}

function writeCatalog(path, entries) {
  writeJson(path, Object.fromEntries(Object.entries(entries).sort(([a], [b]) => (a < b ? -1 : 1))))
}

function writeJson(path, value) {
  // Replace the file in one step: a running build may read it at any moment.
  const draft = join(LOCALES, `${path}.${process.pid}`)
  writeFileSync(draft, `${JSON.stringify(value, null, 2)}\n`)
  renameSync(draft, join(LOCALES, path))
}

import { generateMessageId } from '@lingui/message-utils/generateMessageId'
import { expect, it } from 'vitest'
import { problemOfText, problemsOfTranslation } from './checkTexts.ts'
import { compileTextsIn } from './compileTexts.ts'
import { englishCatalog } from './englishCatalog.ts'
import { findTexts } from './findTexts.ts'

const catalog = englishCatalog({ given1: 'Open' }, { 'git.failed': '{command} failed' })
const moduleOf = (body: string) => `import { msg, t } from './text/t.ts' // “wide” 🙂\n${body}`

it.each([
  ['a given text', `t('Open')`, ['given1']],
  ['any other text', `t('Stop')`, [generateMessageId('Stop')]],
  ['a text with a context', `t(msg('Open', 'state'))`, [generateMessageId('Open', 'state')]],
  ['both sides of a choice', `t(a ? 'Open' : 'Stop')`, ['given1', generateMessageId('Stop')]],
  ['a message key', `t('git.failed')`, []],
  ['other calls', `a.t('Open') + split('Open')`, []],
])('finds the ids of %s', (_name, call, ids) => {
  const compiled = compileTextsIn('a.tsx', moduleOf(`const f = () => ${call}`), catalog)
  expect([...compiled.matchAll(/[( ]\{"id":"(.{6})"/g)].map(([, id]) => id)).toEqual(ids)
})

it.each([
  ['const f = () => t(`Open ${name}`)', 'joined from pieces'],
  [`const f = () => t('Open ' + name)`, 'joined from pieces'],
  [`const ROWS = [t('Open')]`, 'use msg()'],
  [`const f = () => t('given1')`, 'is an id'],
  [`const f = () => t('git.faild')`, 'no message key'],
  [`const f = () => t('git.failed')`, 'no value for command'],
  [`const f = () => t('{n, plural, one {# in {folder}} other {#}}', { n })`, 'no value for folder'],
  [`const f = () => t("Delete '{name}'?", { name })`, 'apostrophes'],
  [`const f = () => t('Open {name')`, 'not a valid message'],
])('refuses %s', (body, problem) => {
  const { texts, misuses } = findTexts('a.ts', moduleOf(body))
  const problems = [
    ...misuses.map((each) => each.problem),
    ...texts.map((each) => problemOfText(each, catalog)),
  ]
  expect(problems.filter(Boolean)).toEqual([expect.stringContaining(problem)])
})

it('refuses a translation that loses a placeholder, and lets an open one wait', () => {
  const english = { a: 'Hi {name}', b: 'Hi {name}', c: '{n, plural, one {file} other {files}}' }
  const german = { a: 'Hallo', b: '', c: '{n, plural, one {Datei} other {Dateien}}' }
  expect(problemsOfTranslation(german, english)).toEqual(['a has other placeholders than English'])
})

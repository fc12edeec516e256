/*
 * Checks the path of a text from source code to translated message: finding it, giving it an id,
 * reporting mistakes in it, and compiling its translations. The tables of cases run through one
 * small catalog or a single pair of texts, so each row shows one rule. The last two tests cover
 * how translations are matched to ids, and how texts thrown by the host are found and recognised
 * again.
 */
import { generateMessageId } from '@lingui/message-utils/generateMessageId'
import { expect, it } from 'vitest'
import { MESSAGE_CATALOG_IDS } from '../../renderer/frame/text/messageCatalogIds.ts'
import { problemOfText, problemsOfTranslations } from './checkTexts.ts'
import { compileTextsIn } from './compileTexts.ts'
import { deriveId, englishCatalog } from './englishCatalog.ts'
import { findHostTexts, hostTextPattern } from './findHostTexts.ts'
import { findTexts } from './findTexts.ts'
import { compileTranslations } from './translations.ts'

/**
 * The first argument maps ids to English texts, the second maps message keys to them. The id has
 * six characters, like generated ones, because the compiler test matches exactly six.
 */
const catalog = englishCatalog({ given1: 'Open' }, { 'git.failed': '{command} failed' })
/**
 * The import makes `t` and `msg` count as text functions. The curly quotes and the emoji take more
 * bytes in UTF-8 than units in a JavaScript string, so positions counted in bytes would put the
 * ids in the wrong place.
 */
const moduleOf = (body: string) => `import { msg, t } from './text/t.ts' // “wide” 🙂\n${body}`

it.each([
  ['uses the id of a text that the catalog contains', `t('Open')`, ['given1']],
  ['generates an id for a text that the catalog does not contain', `t('Stop')`, [generateMessageId('Stop')]],
  [
    'generates an id for a text with a context',
    `t(msg('Open', 'state'))`,
    [generateMessageId('Open', 'state')],
  ],
  [
    'adds the ids of both texts of a conditional',
    `t(a ? 'Open' : 'Stop')`,
    ['given1', generateMessageId('Stop')],
  ],
  ['adds no id to a message key', `t('git.failed')`, []],
  ['adds no ids to the arguments of other functions', `a.t('Open') + split('Open')`, []],
])('the compiler for texts %s', (_name, call, ids) => {
  // The call is wrapped in a function, because t() at the top level is a misuse.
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
])('in the code %s, reports the problem "%s"', (body, problem) => {
  const { texts, misuses } = findTexts('a.ts', moduleOf(body))
  const problems = [
    ...misuses.map((each) => each.problem),
    ...texts.map((each) => problemOfText(each, catalog)),
  ]
  // Texts without a problem are dropped, and exactly one problem must remain, so a case also fails
  // if a second check complains about the same code.
  expect(problems.filter(Boolean)).toEqual([expect.stringContaining(problem)])
})

// Russian has the plural forms one, few, many and other, so it shows both missing and superfluous
// forms. A translation may add a plural where the English has only `{n}`, and may move
// placeholders, as the accepted case does.
it.each([
  ['reports a missing placeholder', 'Hi {name}', 'Привет', 'needs the placeholders and elements name'],
  ['reports a missing element', 'Run <code>git</code>', 'Запустить git', 'elements code'],
  [
    'reports a missing plural form',
    '{n, plural, one {# file} other {# files}}',
    '{n, plural, one {# файл} few {# файла} other {# файла}}',
    'lacks forms of {n}: many',
  ],
  [
    'reports a plural form that the language does not use',
    '{n}',
    '{n, plural, zero {0} one {1} few {2} many {5} other {#}}',
    'never used: zero',
  ],
  [
    'reports a missing form for an exact number',
    '{n, plural, =0 {None} other {#}}',
    '{n, plural, one {#} few {#} many {#} other {#}}',
    'lacks forms of {n}: 0',
  ],
  [
    'reports an option whose name was translated',
    '{look, select, light {Day} other {Night}}',
    '{look, select, день {День} other {Ночь}}',
    'lacks forms of {look}: light',
  ],
  ['reports a placeholder that was escaped by mistake', 'Of {name}', "Об'{name}", 'apostrophe'],
  [
    'accepts a correct translation',
    'Hi {name}, {n} files',
    '{n, plural, one {{n} файл} few {{n} файла} many {{n} файлов} other {{n} файла}}, {name}',
    undefined,
  ],
  ['accepts a missing translation', 'Hi {name}', '', undefined],
])('the check of translations %s', (_name, english, russian, problem) => {
  const problems = problemsOfTranslations({ a: russian }, { a: english }, 'ru')
  expect(problems).toEqual(problem ? [expect.stringContaining(problem)] : [])
})

it('finds translations by their English text, even if the page uses another id', () => {
  const english = englishCatalog({ given1: 'Open' }, { 'git.push.failed': 'The push failed.' })
  // Translations are stored under ids derived from the English text, while the page looks up
  // `given1` and the id of the message key.
  const translations = {
    [deriveId('Open')]: 'Öffnen',
    [deriveId('The push failed.')]: 'Der Push schlug fehl.',
  }
  expect(compileTranslations(translations, english)).toMatchObject({
    given1: ['Öffnen'],
    [MESSAGE_CATALOG_IDS['git.push.failed'].id]: ['Der Push schlug fehl.'],
  })
  // The new wording derives another id, so the old translation no longer reaches `given1`.
  const reworded = englishCatalog({ given1: 'Open it' }, {})
  expect(compileTranslations(translations, reworded)).not.toHaveProperty('given1')
})

it("finds the host's texts for users in its code, and recognises them with their values", () => {
  const module = `
    throw new HostError(404, 'not_found', \`The folder \${folder} isn't in \${project.name}.\`)
    store.prepare('DELETE FROM threads WHERE id = ?')`
  // The last part of `project.name` names the placeholder, and the SQL string isn't taken for a
  // text.
  const said = "The folder {folder} isn't in {name}."
  expect(findHostTexts('a.ts', module)).toEqual([said])
  const { pattern, names } = hostTextPattern(said)
  expect(names).toEqual(['folder', 'name'])
  expect(pattern.exec("The folder a.b (2) isn't in Bakery.")?.slice(1)).toEqual(['a.b (2)', 'Bakery'])
  const beginsWithValue = hostTextPattern('{name} is too large.').pattern
  expect(beginsWithValue.exec('My notes v1.2.md is too large.')?.[1]).toBe('My notes v1.2.md')
  // A value may contain dots, as in `v1.2.md`, but mustn't stretch over the end of a sentence, or
  // ordinary prose with the same ending would match.
  expect(beginsWithValue.test('I split the menu. The icon is too large.')).toBe(false)
})

/*
 * Checks how a language setting resolves to a locale, how messages are found by key, id or English
 * text, and how sentences from the host are translated. The tests share one `i18n` object and
 * expect it to be in English. A test that activates another language must switch back itself,
 * because the hook after each test only restores mocks.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { ENGLISH_MESSAGE_TABLE } from './catalogs.ts'
import { translateErrorMessage } from './describeError.ts'
import { dynamicActivate, i18n } from './i18n.ts'
import { lookupKnownMessage, translateKnownMessage } from './knownMessages.ts'
import { generatedTextLanguageName, resolveAppLocale } from './locales.ts'
import { MESSAGE_CATALOG_IDS } from './messageCatalogIds.ts'
import { t } from './t.ts'
import { isKnownMessageKey, translateMessageKey } from './translateMessageKey.ts'

afterEach(() => vi.restoreAllMocks())

// A region without its own locale gets a related one: `pt_PT` gives `pt-BR`. An unusable entry
// such as `-US` is passed over for the next one. `DE` isn't accepted as a setting, so the system
// languages decide.
it.each([
  ['system', ['fr-CA', 'en-US'], 'fr'],
  ['system', ['zh-TW'], 'zh-CN'],
  ['system', ['pt_PT'], 'pt-BR'],
  ['system', ['-US', 'de-AT'], 'de'],
  ['system', ['xx-YY'], 'en'],
  ['system', [], 'en'],
  ['de', ['ja'], 'de'],
  ['DE', ['ja'], 'ja'],
  ['it', ['ja'], 'ja'],
])('resolves the language setting "%s" with the system languages %j to %s', (setting, languages, locale) => {
  expect(resolveAppLocale(setting, languages)).toBe(locale)
})

it("returns a language name for generated texts only if they shouldn't be in English", () => {
  expect(generatedTextLanguageName('match-app', 'system', ['ja-JP'])).toBe('Japanese')
  expect(generatedTextLanguageName('match-app', 'system', [])).toBeUndefined()
  expect(generatedTextLanguageName('en', 'de', ['de'])).toBeUndefined()
})

it('finds every message by its key, its id and its English text', () => {
  const keys = Object.keys(MESSAGE_CATALOG_IDS)
  expect(Object.keys(ENGLISH_MESSAGE_TABLE).sort()).toEqual([...keys].sort())
  // A set drops duplicates, so equal sizes prove that no two keys share an id.
  expect(new Set(Object.values(MESSAGE_CATALOG_IDS).map(({ id }) => id)).size).toBe(keys.length)
  // Every plain object inherits `toString`, so a check with `in` would take it for a key.
  expect(isKnownMessageKey('toString')).toBe(false)

  const expired = translateMessageKey('remote.session.expired')
  expect(expired).toBe(ENGLISH_MESSAGE_TABLE['remote.session.expired'])
  expect(t('remote.session.expired')).toBe(expired)
  expect(i18n._(MESSAGE_CATALOG_IDS['remote.session.expired'].id)).toBe(expired)
  expect(lookupKnownMessage(expired, (key) => key)).toBe('remote.session.expired')
  // One extra space is enough to miss the message, and the text then comes back unchanged.
  expect(translateKnownMessage(`${expired} `)).toBe(`${expired} `)
})

it('fills the placeholders in a translated text', () => {
  expect(t('git.hook.failed', { hook: 'pre-push' })).toContain('pre-push')
})

it('keeps the current language if the catalog of the new one is missing', async () => {
  await expect(dynamicActivate('xx')).rejects.toThrow()
  expect(i18n.locale).toBe('en')
})

it('translates messages from the host, and keeps their values', async () => {
  expect(translateKnownMessage('Port 80 is already taken.')).toBe('Port 80 is already taken.')
  await dynamicActivate('de')
  try {
    const german = translateKnownMessage('Port 80 is already taken.')
    expect(german).toContain('80')
    expect(german).not.toContain('taken')
    expect(translateKnownMessage('Port of call.')).toBe('Port of call.')
    // A shorter known message has the same ending. Its pattern must not match here, or it would take the
    // beginning of this text for a name.
    expect(translateErrorMessage('The program "ssh" is not installed on this machine.')).not.toMatch(/^The/)
  } finally {
    // Runs even if an expectation fails, so that later tests don't get German texts.
    await dynamicActivate('en')
  }
})

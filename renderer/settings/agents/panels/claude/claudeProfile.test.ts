/*
 * Tests the rules behind the Claude profile form: which credentials survive a change of service,
 * what is sent to the host, which rows are faulty and how edits combine with newer stored data.
 * Most environment tests make the same round trip, from a stored environment to rows, through a
 * preset or an edit, and back to a payload. A stored secret enters as the mask, becomes a row with
 * an empty value and `storedAs`, and leaves as the mask again if it is kept.
 */
import { expect, it } from 'vitest'
import { SECRET_MASK } from '../../../../contracts/settings/agentSecrets.ts'
import {
  CLAUDE_EFFORT_TIERS,
  CLAUDE_PROFILE_PRESETS,
  findModelFault,
  modelChoicesFrom,
} from './claudeModels.ts'
import {
  environmentPayloadFromRows,
  environmentRowsFromProfile,
  findEnvironmentFault,
  mergePresetEnvironmentRows,
  newEnvironmentRow,
} from './environmentRows.ts'
import { applyEdits } from './profileEdits.ts'

/**
 * Builds new rows on each call, but with the same row ids, because the id of a stored row is its
 * variable name. The rebase test at the end relies on that. The second row, `OLD_KEY`, has an
 * empty value and `storedAs: 'OLD_KEY'`.
 */
const stored = () =>
  environmentRowsFromProfile({
    REGION: { value: 'eu', sensitive: false },
    OLD_KEY: { value: SECRET_MASK, sensitive: true },
    STALE: { value: '1', sensitive: false },
  })

/**
 * Lacks the final slash of the preset's address on purpose of the comparison: services are matched
 * by host, here `api.kimi.com`, so both spellings count as the same service.
 */
const KIMI = 'https://api.kimi.com/coding'
const secret = { value: SECRET_MASK, sensitive: true }

// The columns are the stored plain variables, an address typed but not saved, and whether the
// stored API key survives. In the last case the key belongs to the stored empty address, so typing
// the new service's address must not carry the key over to it.
it.each([
  ["drops a stored key that was entered for Claude's own service", {}, undefined, false],
  [
    'drops a stored key that was entered for another service',
    { ANTHROPIC_BASE_URL: 'https://api.deepseek.com/anthropic' },
    undefined,
    false,
  ],
  ['keeps a stored key that was entered for the same service', { ANTHROPIC_BASE_URL: KIMI }, undefined, true],
  [
    "drops a stored key for Claude's own service, even if the new address was typed but not saved",
    { ANTHROPIC_BASE_URL: '' },
    KIMI,
    false,
  ],
])('choosing a service %s', (_name, open, typed, isKept) => {
  const plain = Object.entries(open).map(([name, value]) => [name, { value, sensitive: false }])
  const environment = {
    ...Object.fromEntries(plain),
    ANTHROPIC_API_KEY: secret,
    ANTHROPIC_CUSTOM_HEADERS: { value: 'x-key: 1', sensitive: false },
    CLAUDE_CODE_OAUTH_TOKEN: secret,
    GITHUB_TOKEN: secret,
  }
  // Changes the address only in the form. `environment` keeps the stored address, which is the one
  // that decides where a stored key belongs.
  const rows = environmentRowsFromProfile(environment).map((row) =>
    typed && row.key === 'ANTHROPIC_BASE_URL' ? { ...row, value: typed } : row,
  )
  const kimi = CLAUDE_PROFILE_PRESETS.find(({ id }) => id === 'kimi')!
  const sent = environmentPayloadFromRows(mergePresetEnvironmentRows(kimi, rows, environment))
  // Leaves the variables that could carry a credential. The custom headers and the OAuth token
  // never appear, because the preset sets both to an empty text.
  const filled = Object.entries(sent).filter(([name, { value }]) => value && !/URL|MODEL/.test(name))
  // `GITHUB_TOKEN` stays in every case, since its name starts with neither `ANTHROPIC_` nor
  // `CLAUDE_`. It comes last because the preset's rows are placed first.
  expect(filled.map(([name]) => name)).toEqual([...(isKept ? ['ANTHROPIC_API_KEY'] : []), 'GITHUB_TOKEN'])
})

it("never hands one service's key to another", () => {
  // Picks presets by position, so reordering the list of presets changes what this tests.
  const [deepseek, , minimax] = CLAUDE_PROFILE_PRESETS
  const filled = mergePresetEnvironmentRows(deepseek!, []).map((row) =>
    row.sensitive ? { ...row, value: 'secret' } : row,
  )
  expect(environmentPayloadFromRows(mergePresetEnvironmentRows(deepseek!, filled))).toMatchObject({
    ANTHROPIC_AUTH_TOKEN: { value: 'secret' },
  })
  // Both presets use `ANTHROPIC_AUTH_TOKEN`, so a match by name alone would pass the key on. The
  // differing hosts prevent it.
  expect(JSON.stringify(mergePresetEnvironmentRows(minimax!, filled))).not.toContain('secret')
})

it("finds a service's stored key again after the user has tried another service", () => {
  const [deepseek, kimi] = CLAUDE_PROFILE_PRESETS
  // Index 1 is the address row: `servedBy` puts the key first and the address right after it.
  const environment = { ANTHROPIC_AUTH_TOKEN: secret, ANTHROPIC_BASE_URL: deepseek!.envRows[1]! }
  const rows = environmentRowsFromProfile(environment)
  // This preset blanks `ANTHROPIC_AUTH_TOKEN` and clears its `storedAs`, so the form no longer
  // refers to the stored key.
  const tried = mergePresetEnvironmentRows(kimi!, rows, environment)
  expect(JSON.stringify(environmentPayloadFromRows(tried))).not.toContain(SECRET_MASK)
  // The key can come back only through the third argument, because the rows in `tried` have lost
  // it.
  const back = environmentPayloadFromRows(mergePresetEnvironmentRows(deepseek!, tried, environment))
  expect(back.ANTHROPIC_AUTH_TOKEN).toMatchObject(secret)
})

it('keeps a stored credential when a preset uses another name for it', () => {
  // `NEW_TOKEN` and `ABSENT` match no row, so the search ends at `OLD_KEY`. The preset has no
  // `ANTHROPIC_BASE_URL` and neither do the rows, so both sides count as the same service.
  const preset = {
    envRows: [
      { key: 'NEW_TOKEN', value: '', sensitive: true },
      { key: 'BASE_URL', value: 'https://models.example', sensitive: false },
    ],
    removeEnvKeys: ['STALE'],
    credentialAliases: { NEW_TOKEN: ['ABSENT', 'OLD_KEY'] },
  }
  // Comparing entries also checks the order. `OLD_KEY` doesn't appear a second time, because the
  // merged row has taken over its row id, and `storedAs` still names the place of the secret.
  expect(Object.entries(environmentPayloadFromRows(mergePresetEnvironmentRows(preset, stored())))).toEqual([
    ['NEW_TOKEN', { value: SECRET_MASK, sensitive: true, storedAs: 'OLD_KEY' }],
    ['BASE_URL', { value: 'https://models.example', sensitive: false }],
    ['REGION', { value: 'eu', sensitive: false }],
  ])
})

it.each([
  [
    'is kept if its field was left empty',
    { replacing: true },
    { value: SECRET_MASK, sensitive: true, storedAs: 'OLD_KEY' },
  ],
  ['is replaced by a new value', { replacing: true, value: 'new' }, { value: 'new', sensitive: true }],
  [
    'is cleared if it becomes a plain value',
    { sensitive: false, storedAs: undefined },
    { value: '', sensitive: false },
  ],
])('a stored secret %s', (_how, change, sent) => {
  expect(environmentPayloadFromRows([{ ...stored()[1]!, ...change }])).toEqual({ OLD_KEY: sent })
})

// A row without a name counts as soon as it has a value. Names are trimmed before comparison, so `
// REGION ` collides with `REGION`.
it.each([
  [{ value: 'nameless' }, 'name'],
  [{ key: 'A B' }, 'name'],
  [{ key: ' REGION ' }, 'duplicate'],
])('the new environment variable %j has the error: %s', (row, fault) => {
  expect(findEnvironmentFault([...stored(), newEnvironmentRow(row)])).toBe(fault)
})

it('accepts a new environment variable that is still empty', () => {
  expect(findEnvironmentFault([...stored(), newEnvironmentRow({})])).toBeUndefined()
})

it.each([
  [[{ id: ' ', label: 'Named only' }], 'model'],
  [
    [
      { id: 'big', label: '' },
      { id: 'big ', label: 'Twin' },
    ],
    'twin',
  ],
])('the list of models %j has the error: %s', (rows, fault) => {
  expect(findModelFault(rows.map((row, index) => ({ rowId: `${index}`, ...row })))).toBe(fault)
})

it('accepts a list of models that is empty or has only a blank row', () => {
  expect(findModelFault([])).toBeUndefined()
  expect(findModelFault([{ rowId: '0', id: '', label: ' ' }])).toBeUndefined()
})

it('removes effort levels from models when the profile has disabled them', () => {
  const rows = [
    { rowId: 'a', id: ' big ', label: '', efforts: ['max', 'high', 'low'] },
    { rowId: 'b', id: 'small', label: 'Small' },
    { rowId: 'c', id: ' ', label: 'Nameless' },
  ]
  // Both effort lists follow the order of `CLAUDE_EFFORT_TIERS`, not that of the input, and `max`
  // is dropped from `big` because the profile lacks it.
  expect(modelChoicesFrom(rows, ['high', 'low'])).toEqual({
    models: [{ id: 'big' }, { id: 'small', label: 'Small' }],
    efforts: ['low', 'high'],
    modelEfforts: { big: ['low', 'high'] },
  })
  expect(modelChoicesFrom([], CLAUDE_EFFORT_TIERS)).toEqual({})
})

it("keeps another window's changes to variables while the user edits others", () => {
  const [region, oldKey, stale] = stored()
  const form = {
    name: 'Work',
    configDir: '~/.work',
    models: [],
    tiers: CLAUDE_EFFORT_TIERS,
    defaultEffort: '',
    hiddenModels: [],
  }
  // Gets a random row id, while the host's copy below has the id `MINE`. Only the name shows that
  // they are the same row, which must appear once.
  const added = newEnvironmentRow({ key: 'MINE', value: '1' })
  const edits = {
    variables: { opened: stored(), draft: [{ ...region!, value: 'us' }, oldKey!, stale!, added] },
  }
  // `STALE` is missing here, as if another window had removed it. The draft left it unchanged, so
  // the removal wins, as does the new plain value of `OLD_KEY`.
  const variables = environmentRowsFromProfile({
    REGION: { value: 'eu', sensitive: false },
    OLD_KEY: { value: 'plain by now', sensitive: false },
    THEIRS: { value: SECRET_MASK, sensitive: true },
    // The row that the user added, as stored by the host.
    MINE: { value: '1', sensitive: false },
  })
  const rows = applyEdits(edits, { ...form, variables }).variables
  expect(rows.map(({ key, value, storedAs }) => [key, value, storedAs])).toEqual([
    ['REGION', 'us', undefined],
    ['OLD_KEY', 'plain by now', undefined],
    ['THEIRS', '', 'THEIRS'],
    ['MINE', '1', undefined],
  ])
})

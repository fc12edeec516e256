import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { openSecretStore } from '../secrets/secretStore.ts'
import { clearFolder } from '../testing/clearFolder.ts'
import { createSavedPasswords } from './savedPasswords.ts'

async function savedPasswords() {
  const dataDir = mkdtempSync(join(tmpdir(), 'quorvane-passwords-'))
  onTestFinished(() => clearFolder(dataDir))
  const keys = new Map<string, string>()
  const keyStore = {
    read: async (name: string) => keys.get(name),
    write: async (name: string, key: string) => void keys.set(name, key),
  }
  const passwords = createSavedPasswords(await openSecretStore(dataDir, keyStore), () => undefined)
  const origin = 'https://bakery.example'
  await passwords.save({ origin, username: 'grace', password: 'one' })
  await passwords.save({ origin, username: 'ada', password: 'two' })
  const idOf = (name: string) => passwords.list().find(({ username }) => username === name)!.id
  const all = () => passwords.list().map(({ id, username }) => `${username} ${passwords.password(id)}`)
  return { passwords, idOf, all }
}

const site = 'bakery.example/sign-in'

it.each([
  ['adding it again', () => ({ origin: site, username: 'grace', password: 'new' }), ['ada two', 'grace new']],
  [
    'renaming another entry',
    (idOf: (name: string) => string) => ({
      id: idOf('ada'),
      origin: site,
      username: 'grace',
      password: 'two',
    }),
    ['grace two'],
  ],
  [
    'saving an entry that another window has changed',
    (idOf: (name: string) => string) => ({
      id: idOf('grace'),
      updatedAt: 1,
      origin: site,
      username: 'grace',
      password: 'new',
    }),
    ['ada two', 'grace new'],
  ],
])('requires a confirmation to overwrite a password by %s', async (_name, editOf, replaced) => {
  const { passwords, idOf, all } = await savedPasswords()
  const edit = editOf(idOf)
  await expect(passwords.save(edit)).rejects.toMatchObject({ code: 'password_saved' })
  expect(all()).toEqual(['ada two', 'grace one'])
  await passwords.save({ ...edit, replaces: true })
  expect(all()).toEqual(replaced)
})

it('saves the same password again without a confirmation', async () => {
  const { passwords, all } = await savedPasswords()
  await passwords.save({ origin: site, username: 'grace', password: 'one' })
  expect(all()).toEqual(['ada two', 'grace one'])
})

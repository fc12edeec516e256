/*
 * Runs the secret store on a real temporary folder with in-memory key stores, and checks the bytes
 * of the file as well as what the store returns. Every test starts from the same plain file, which
 * holds one secret of the scope `agent`. The tests about a locked key store first open the store
 * and await `isSealed`, so that the file is encrypted, and then open it again on the same folder,
 * as a restarted host would.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import type { KeyStore } from './keyStore.ts'
import { openSecretStore } from './secretStore.ts'

let folder: string
const file = () => readFileSync(join(folder, 'secrets.json'), 'utf8')
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'quorvane-secrets-'))
  // `folder` is shared and gets a new value before each test, so the cleanup holds on to its own
  // copy of the path.
  const made = folder
  onTestFinished(() => rmSync(made, { recursive: true }))
  writeFileSync(join(folder, 'secrets.json'), '{"agent":{"KEY":"hush"}}')
})

/** Imitates the system's key store: while it is locked, it finds and saves nothing. */
function standInStore() {
  const keys = new Map<string, string>()
  const store = {
    isLocked: false,
    // The lock is looked up on `store` at each call. A spread copy of this object therefore still
    // follows `isLocked` of the original, not its own.
    read: (name: string) => Promise.resolve(store.isLocked ? undefined : keys.get(name)),
    write: (name: string, key: string) =>
      store.isLocked ? Promise.reject(new Error('Locked')) : Promise.resolve(void keys.set(name, key)),
  }
  return store satisfies KeyStore
}

it("encrypts an existing plain file with a key from the system's key store", async () => {
  const system = standInStore()
  const store = await openSecretStore(folder, system)
  // `openSecretStore` returns before the encryption is done. Without this wait, the file could
  // still be plain in the next check.
  expect(await store.isSealed).toBe(true)
  expect(file()).not.toContain('hush')
  store.replace('other', { TOKEN: 'quiet' })
  expect(file()).not.toContain('quiet')
  // The mask drops the bits for the file type, so that 0o100600 becomes 0o600.
  expect(statSync(join(folder, 'secrets.json')).mode & 0o777).toBe(0o600)
  const again = await openSecretStore(folder, system)
  expect([again.read('agent'), again.read('other')]).toEqual([{ KEY: 'hush' }, { TOKEN: 'quiet' }])
})

it.each<[string, KeyStore | undefined]>([
  ['there is none', undefined],
  [
    'it fails',
    { read: () => Promise.reject(new Error('No bus')), write: () => Promise.reject(new Error('No bus')) },
  ],
  ['it is locked', { ...standInStore(), write: () => Promise.reject(new Error('Locked')) }],
  ['it does not keep the key', { read: () => Promise.resolve(undefined), write: () => Promise.resolve() }],
])("keeps secrets in a plain file when the key store can't be used: %s", async (_name, keyStore) => {
  const store = await openSecretStore(folder, keyStore)
  expect(await store.isSealed).toBe(false)
  store.replace('other', { TOKEN: 'quiet' })
  expect(JSON.parse(file())).toEqual({ agent: { KEY: 'hush' }, other: { TOKEN: 'quiet' } })
})

it('never overwrites the stored secrets while the key store is locked', async () => {
  const system = standInStore()
  await (
    await openSecretStore(folder, system)
  ).isSealed
  const before = file()
  system.isLocked = true
  const store = await openSecretStore(folder, system)
  // `isSealed` tells how the file is stored, not whether it can be read, so it is true even
  // without the key.
  expect(await store.isSealed).toBe(true)
  expect(() => store.replace('agent', { KEY: 'new' })).toThrow(/Unlock it/)
  expect(() => store.requireReadable()).toThrow(/Unlock it/)
  expect(file()).toBe(before)
  system.isLocked = false
  // The first attempt after unlocking still fails, but makes the host ask the key store again. So retry.
  await expect
    .poll(() => {
      store.replace('agent', { KEY: 'new' })
      return true
    })
    .toBe(true)
  // A newly opened store has to decrypt the file, which shows that the new value was saved with
  // the recovered key.
  expect((await openSecretStore(folder, system)).read('agent')).toEqual({ KEY: 'new' })
})

it('starts while the system asks the user to unlock the key store, and reads the secrets afterwards', async () => {
  const system = standInStore()
  await (
    await openSecretStore(folder, system)
  ).isSealed
  const before = file()
  let unlock = () => undefined as void
  const read = vi.fn(async (name: string) => {
    await new Promise<void>((resolve) => (unlock = resolve))
    return system.read(name)
  })
  const store = await openSecretStore(folder, { ...system, read })
  // This asks for the key again while the first question is still open, and must join that
  // request.
  expect(() => store.replace('other', { TOKEN: 'quiet' })).toThrow(/Unlock it/)
  expect(file()).toBe(before)
  // Every further call would show the user another question.
  expect(read).toHaveBeenCalledOnce()
  unlock()
  await vi.waitFor(() => expect(store.read('agent')).toEqual({ KEY: 'hush' }))
  store.replace('other', { TOKEN: 'quiet' })
  expect(file()).not.toContain('quiet')
})

it('does not ask again for a while after the user has refused to unlock the key store', async () => {
  const system = standInStore()
  await (
    await openSecretStore(folder, system)
  ).isSealed
  let refuse = () => undefined as void
  const read = vi.fn(() => new Promise<undefined>((resolve) => (refuse = () => resolve(undefined))))
  const store = await openSecretStore(folder, { ...system, read })
  // The user answers an hour after the question. Counted from the answer, 0 ms have passed at the
  // next `read`. Counted from the question, it would be 3,600,000 ms, more than the pause of
  // 300,000 ms, and the store would ask again.
  const hourLater = Date.now() + 60 * 60_000
  const clock = vi.spyOn(Date, 'now').mockReturnValue(hourLater)
  onTestFinished(() => clock.mockRestore())
  refuse()
  // Lets the store finish handling the refusal. Until then, `read` would join the open request,
  // and the test would pass without proving anything.
  await new Promise(setImmediate)
  store.read('agent')
  expect(read).toHaveBeenCalledOnce()
})

import { expect, it, vi } from 'vitest'
import { openDialogs } from '../../frame/controls/closedByBack.ts'
import { callHost } from '../../runtime/bridge.ts'
import { pickFolder, useAskedFolder } from './pickFolder.ts'

vi.mock('../../runtime/bridge.ts')

const refuse = (code: string) => Promise.reject(Object.assign(new Error('Refused.'), { code }))

it.each([
  ['starting in the requested folder', '/code', '/code'],
  ['starting in the home folder if the requested one is gone', '/gone', ''],
])("opens the app's own folder dialog if the system has none, %s", async (_name, wanted, start) => {
  vi.mocked(callHost).mockImplementation((async (name: string, payload: { path: string }) => {
    if (name === 'pickFolder') return refuse('no_folder_dialog')
    return payload.path === '/gone' ? refuse('not_found') : {}
  }) as never)
  const picked = pickFolder(wanted)
  expect(openDialogs.count()).toBe(1)
  await vi.waitFor(() => expect(useAskedFolder.getState().asked?.start).toBe(start))
  useAskedFolder.getState().asked!.answer('/code/bakery')
  expect(await picked).toBe('/code/bakery')
  expect(useAskedFolder.getState().asked).toBeNull()
  expect(openDialogs.count()).toBe(0)
})

it("reports an error of the system's folder dialog", async () => {
  vi.mocked(callHost).mockImplementation(() => refuse('EPERM'))
  await expect(pickFolder()).rejects.toThrow('Refused.')
})

import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { createDownloads, keepDownload, safeFileName } from './downloads.ts'
import type { PageBrowser } from './pageBrowser.ts'

// The cases cover a leading dot, a name reserved on Windows, forbidden letters with a trailing
// space, and a name of which nothing remains.
it.each([
  ['../../.bashrc', 'bashrc'],
  ['C:\\Windows\\con.txt', '_con.txt'],
  ['a:b\n?.csv ', 'a_b__.csv'],
  ['..', 'download'],
])('saves a download named %j as %s', (suggested, name) => {
  expect(safeFileName(suggested)).toBe(name)
})

it('shortens the long name of a download, but keeps its extension', () => {
  // Each of these letters takes 3 bytes: 65 of them and `.pdf` make 199 bytes, and one more would
  // exceed the limit of 200.
  expect(safeFileName(`${'語'.repeat(300)}.pdf`)).toBe(`${'語'.repeat(65)}.pdf`)
})

it('keeps all downloads with the same name that finish at the same moment', async () => {
  const [from, folder] = ['from', 'to'].map((name) => mkdtempSync(join(tmpdir(), `quorvane-${name}-`)))
  onTestFinished(() => [from, folder].forEach((each) => rmSync(each!, { recursive: true })))
  const names = ['1', '2', '3']
  for (const name of names) writeFileSync(join(from!, name), name)
  const kept = await Promise.all(names.map((name) => keepDownload(join(from!, name), folder!, 'a.csv')))
  // Each file must still hold its own text, so none has overwritten another.
  expect(kept.map((path) => readFileSync(path, 'utf8'))).toEqual(names)
  // Which file gets which number depends on timing, so compare the names sorted.
  expect(kept.map((path) => basename(path)).toSorted()).toEqual(['a (1).csv', 'a (2).csv', 'a.csv'])
  expect(readdirSync(from!)).toEqual([])
})

it('holds back downloads that a page starts by itself, until the user accepts them', async () => {
  const [unfinishedDir, folder] = ['from', 'to'].map((name) =>
    mkdtempSync(join(tmpdir(), `quorvane-${name}-`)),
  )
  onTestFinished(() => [unfinishedDir, folder].forEach((each) => rmSync(each!, { recursive: true })))
  const listeners = new Map<string, (event: never) => unknown>()
  const cancelled: string[] = []
  // The time of the user's last click. While it stays the same, only one download may start
  // freely.
  let press = 1
  const downloads = createDownloads({ unfinishedDir: () => unfinishedDir!, folder: folder!, tell() {} })
  const browser = {
    on: (name: string, listener: (event: never) => unknown) => listeners.set(name, listener),
    send: (name: string, { guid }: { guid: string }) =>
      Promise.resolve(name === 'Browser.cancelDownload' && cancelled.push(guid)),
    pressedAt: () => press,
  } as unknown as PageBrowser
  await downloads.serve(browser)
  const finish = async (guid: string) => {
    listeners.get('Browser.downloadWillBegin')!({ guid, url: 'x', suggestedFilename: guid } as never)
    // The browser stores an unfinished file under its id, and `keepDownload` later moves it from
    // there.
    writeFileSync(join(unfinishedDir!, guid), guid)
    const progress = { guid, totalBytes: 1, receivedBytes: 1, state: 'completed' }
    await listeners.get('Browser.downloadProgress')!(progress as never)
  }
  // `a` uses up the click, `b`, `c` and `d` are held, and `e` exceeds the limit of three and is
  // cancelled.
  for (const guid of ['a', 'b', 'c', 'd', 'e']) await finish(guid)
  expect(readdirSync(folder!)).toEqual(['a'])
  expect(cancelled).toEqual(['e'])
  await downloads.resume('b')
  // `c` is already complete, so its file is deleted without a command to the browser, and
  // `cancelled` doesn't grow.
  await downloads.cancel('c')
  press = 2
  await finish('f')
  expect(readdirSync(folder!)).toEqual(['a', 'b', 'f'])
  // The click of `f` is used up, so `g` is held. There is room, because only `d` still waits.
  listeners.get('Browser.downloadWillBegin')!({ guid: 'g', url: 'x', suggestedFilename: 'g' } as never)
  // 3e9 bytes exceed the limit of 2 GiB, which is 2,147,483,648 bytes.
  const endless = { guid: 'g', totalBytes: 0, receivedBytes: 3e9, state: 'inProgress' }
  await listeners.get('Browser.downloadProgress')!(endless as never)
  await listeners.get('Browser.downloadProgress')!({ ...endless, state: 'canceled' } as never)
  expect(cancelled).toEqual(['e', 'g'])
  const states = downloads.list().map(({ id, state }) => `${id} ${state}`)
  expect(states.toSorted()).toEqual([
    'a completed',
    'b completed',
    'c cancelled',
    'd paused',
    'f completed',
    'g cancelled',
  ])
  // Simulate that the browser quits, as it does when its last page has closed, and starts again later.
  downloads.interrupt()
  await downloads.serve(browser)
  await downloads.resume('d')
  // `d` was complete before the browser quit, so its file survived the cleanup in `serve` and
  // could still be accepted.
  expect(readdirSync(folder!)).toEqual(['a', 'b', 'd', 'f'])
})

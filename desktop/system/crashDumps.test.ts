/*
 * Checks how a crash report setting becomes an upload address, and how dumps on disk are sent,
 * kept or deleted. The first two tests are pure string checks. The last one runs
 * `createCrashDumps` against a local HTTP server and a temporary folder, and its steps build on
 * each other: the server's status and the privacy settings change between calls of `send`.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, it, onTestFinished } from 'vitest'
import { parseSharedSettings } from '../../renderer/contracts/settings/parseSharedSettings.ts'
import { crashReceiver, createCrashDumps, dumpAddress } from './crashDumps.ts'

// The last path segment is the project, and what precedes it stays in front of `api`: `/team/7`
// becomes `/team/api/7/minidump/`.
it.each([
  ['https://key@crashes.example/7', 'https://crashes.example/api/7/minidump/?sentry_key=key'],
  ['https://key@crashes.example/team/7', 'https://crashes.example/team/api/7/minidump/?sentry_key=key'],
])('for the crash report setting %j, the address for crash dumps is %s', (receiver, address) => {
  expect(dumpAddress(receiver)).toBe(address)
  const env = { QUORVANE_CRASH_REPORTS_URL: receiver }
  expect(crashReceiver(env)).toBe(receiver)
  expect(crashReceiver({ ...env, DO_NOT_TRACK: '1' })).toBe('')
})

// The first address has no key before the host. In the second, `key@x` is part of the path, so
// there is no user name either.
it.each(['https://crashes.example/7', 'file:///key@x/7', ''])(
  'sends no crash dumps for the crash report setting %j',
  (receiver) => {
    expect(dumpAddress(receiver)).toBeUndefined()
    expect(crashReceiver({ QUORVANE_CRASH_REPORTS_URL: receiver })).toBe('')
    expect(crashReceiver({ QUORVANE_CRASH_REPORTS_URL: receiver, DO_NOT_TRACK: '1' })).toBe('')
  },
)

it('writes and sends crash dumps only while the user allows it, and deletes those that were sent', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'quorvane-dumps-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const dump = join(folder, 'pending', 'a.dmp')
  const crash = () => {
    mkdirSync(join(folder, 'pending'), { recursive: true })
    writeFileSync(dump, 'MDMP of a crash')
  }
  const sent: string[] = []
  // A status of 500 or more makes `send` return before it deletes anything, so the dump is still
  // there for the second call.
  let status = 503
  const server = createServer(async (request, response) => {
    sent.push(`${request.url} ${await text(request)}`)
    response.writeHead(status).end()
  }).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await new Promise((resolve) => server.once('listening', resolve))

  let privacy = { crashReports: true, nativeCrashDumps: true }
  // Parses `privacy` anew at each read, so that reassigning the variable below reaches the
  // existing `dumps` object.
  const settings = { read: () => parseSharedSettings({ privacy }) }
  const receiver = `http://key@127.0.0.1:${(server.address() as AddressInfo).port}/7`
  const dumps = createCrashDumps({ settings }, folder, receiver)
  expect(dumps.environment()).toEqual({ BREAKPAD_DUMP_LOCATION: folder })
  crash()
  await dumps.send()
  expect(existsSync(dump)).toBe(true)
  status = 200
  await dumps.send()
  expect(existsSync(dump)).toBe(false)
  expect(sent).toHaveLength(2)
  // `[^]*` also matches line breaks, which a multipart body contains.
  expect(sent[1]).toMatch(/^\/api\/7\/minidump\/\?sentry_key=key [^]*MDMP of a crash/)

  crash()
  privacy = { ...privacy, nativeCrashDumps: false }
  expect(dumps.environment()).toEqual({})
  await dumps.send()
  // Without consent, the dump is deleted unsent: the count stays at 2.
  expect([sent.length, existsSync(dump)]).toEqual([2, false])
})

/*
 * Gathers what a page prints, throws and requests from its browser events into one log object per
 * page target. The event handlers keep writing into the object that callers already hold, so a
 * caller sees new entries without asking again. Messages and requests are both capped in number
 * and length, which bounds the memory of a page that stays open for long.
 */
import { ignoreFailure } from '../../../renderer/contracts/helpers/ignoreFailure.ts'
import type { PageTarget } from '../pageBrowser.ts'

export type PageRequest = {
  method: string
  url: string
  type: string
  status?: number
  failure?: string
}

export type PageLog = {
  /** Console messages and uncaught errors of the page's scripts. */
  console: { level: string; text: string }[]
  requests: Map<string, PageRequest>
  /** The HTTP status of the page itself. */
  status?: number | undefined
}

const MOST_ENTRIES = 200
const MOST_LETTERS = 2000

const logs = new WeakMap<PageTarget, PageLog>()

type Sent = { requestId: string; type?: string; request: { method: string; url: string } }
type Answered = { requestId: string; type: string; response: { status: number }; frameId?: string }
type Value = {
  value?: unknown
  description?: string
  subtype?: string
  /** An object's properties, as a console shows them in a collapsed entry. */
  preview?: { properties: { name: string; value?: string }[] }
}

/**
 * Returns the page's log, which starts with the first call. Logging slows a page down, so only pages that
 * agents use have one.
 */
export function followPageLog(page: PageTarget): PageLog {
  const known = logs.get(page)
  if (known) return known
  const log: PageLog = { console: [], requests: new Map() }
  // Stored before the handlers are added, so that a later call returns this log and doesn't
  // subscribe a second time, which would write every message twice.
  logs.set(page, log)

  const write = (level: string, text: string) => {
    log.console.push({ level, text: text.slice(0, MOST_LETTERS) })
    if (log.console.length > MOST_ENTRIES) log.console.shift()
  }
  page.on('Runtime.consoleAPICalled', ({ type, args }: { type: string; args: Value[] }) =>
    write(type, args.map(printValue).join(' ')),
  )
  type Thrown = { exceptionDetails: { text: string; exception?: Value } }
  // An error's description includes its stack. A thrown string has no description, so the event's
  // general text is written instead.
  page.on('Runtime.exceptionThrown', ({ exceptionDetails: { text, exception } }: Thrown) =>
    write('error', exception?.description ?? text),
  )
  page.on('Log.entryAdded', ({ entry }: { entry: { level: string; text: string; url?: string } }) =>
    write(entry.level, [entry.text, entry.url].filter(Boolean).join(' ')),
  )
  page.on('Network.requestWillBeSent', ({ requestId, type = '', request: { method, url } }: Sent) => {
    // A redirect reuses its request's id. Setting an existing key would keep its old place in the
    // map, so the entry is deleted first and counts as the newest again. The status of the earlier
    // hop goes with it.
    log.requests.delete(requestId)
    log.requests.set(requestId, { method, url: url.slice(0, MOST_LETTERS), type })
    // A map lists its keys in the order of insertion, so the first is the oldest. One entry is
    // added at a time, so removing one brings 201 back to 200.
    const [oldest] = log.requests.keys()
    if (log.requests.size > MOST_ENTRIES) log.requests.delete(oldest!)
  })
  page.on('Network.responseReceived', ({ requestId, type, response, frameId }: Answered) => {
    // The request may have been dropped already or sent before the log began. Its answer is then
    // ignored.
    const request = log.requests.get(requestId)
    if (request) request.status = response.status
    // Documents in frames have this type too, and must not overwrite the status of the page
    // itself.
    if (type === 'Document' && frameId === page.id) log.status = response.status
  })
  page.on('Network.loadingFailed', ({ requestId, errorText }: { requestId: string; errorText: string }) => {
    const request = log.requests.get(requestId)
    if (request) request.failure = errorText
  })
  // Sent after the handlers are in place, because events can arrive as soon as a domain is
  // enabled.
  ignoreFailure(page.send('Network.enable', { maxTotalBufferSize: 1_000_000 }))
  ignoreFailure(page.send('Log.enable'))
  return log
}

/**
 * Strings come with a value but no description, hence the default. An object `{ a: 1 }` is printed
 * as `Object {a: 1}`. An error's description says enough without its properties, and a property
 * without a value, such as a getter, is shown as `…`.
 */
function printValue({ value, description = String(value), subtype, preview }: Value): string {
  if (!preview?.properties.length || subtype === 'error') return description
  const parts = preview.properties.map(({ name, value: held }) => `${name}: ${held ?? '…'}`)
  return `${description} {${parts.join(', ')}}`
}

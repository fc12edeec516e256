/*
 * Runs a report through its whole delivery against a stubbed fetch that plays both the feedback
 * service and the file storage. The stub tells an upload from a JSON post by the type of the body.
 * State passes between two sends through `kept`, which holds the delivery to resume, and `stored`,
 * which lists the files that arrived.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { deliverFeedback, type FeedbackDelivery } from './deliverFeedback.ts'

const ISSUE = 'https://forge.example/issues/7'
const files = ['a.png', 'b.png', 'c.png'].map((name) => new File(['x'], name))
const grants = files.map(({ name }) => ({ path: name, token: 't', type: 'image/png' }))
let kept: FeedbackDelivery | null
let stored: string[]
let service: { url: string; refuses?: string; hasForgotten?: boolean }

const send = () =>
  deliverFeedback(
    { kind: 'bug', title: '', details: '', diagnostics: '', files },
    { delivery: kept, onDelivery: (delivery) => (kept = delivery), onProgress() {} },
  )

beforeEach(() => {
  kept = null
  stored = []
  service = { url: ISSUE }
  vi.stubEnv('VITE_ISSUES_URL', 'https://forge.example/issues')
  vi.stubGlobal('fetch', async (_address: string, { body }: { body: File | string }) => {
    if (typeof body !== 'string') {
      if (body.name !== service.refuses) stored.push(body.name)
      return new Response('', { status: body.name === service.refuses ? 503 : 200 })
    }
    if (service.hasForgotten) return new Response('Gone', { status: 410 })
    const isLast = body.includes('"complete"')
    // The keys of `stored` serve as the uploaded indices, which holds because files arrive in
    // order. With 'a.png' stored, the answer is [0].
    return Response.json(
      isLast ? { url: service.url } : { receipt: 'r', grants, uploaded: [...stored.keys()] },
    )
  })
})

it('resumes an interrupted feedback report at the file that failed to upload', async () => {
  service.refuses = 'b.png'
  await expect(send()).rejects.toThrow('b.png')
  service.refuses = undefined
  expect(await send()).toBe(ISSUE)
  // A second 'a.png' here would mean that the resumed send had repeated a finished upload.
  expect(stored).toEqual(['a.png', 'b.png', 'c.png'])
})

it.each([
  [{ url: 'https://elsewhere.example/issues/7' }, 'unconfirmed'],
  [{ url: `${ISSUE}/../../x` }, 'unconfirmed'],
  [{ url: ISSUE, hasForgotten: true }, 'expired'],
])('if the feedback service answers %j, sending fails with the code "%s"', async (given, code) => {
  service = given
  await expect(send()).rejects.toMatchObject({ code })
})

/*
 * Delivers a feedback report in three stages: a post opens or resumes it, each file is uploaded
 * with its own grant, and a last post completes it. The caller keeps the delivery state and passes
 * it back after a failure, so nothing is remembered here between calls. Both posts share one
 * answer format, and an issue address from either is checked before it is returned.
 */
import * as z from 'zod'
import { serviceUrls } from '../serviceUrls.ts'

const AVAILABILITY_TIMEOUT_MS = 10_000
/**
 * Applies to each post and each upload separately, so a report with several files can take longer
 * than this in total.
 */
const POST_TIMEOUT_MS = 150_000

const GrantSchema = z.object({ path: z.string(), token: z.string(), type: z.string() })
/**
 * Every field is optional, because this one schema covers opened, completed, pending and failed
 * answers.
 */
const AnswerSchema = z
  .object({
    url: z.string(),
    pending: z.boolean(),
    receipt: z.string(),
    grants: z.array(GrantSchema),
    uploaded: z.array(z.number()),
    error: z.string(),
  })
  .partial()

/** A report that the service has accepted, with an upload grant for each file. */
export type FeedbackDelivery = { receipt: string; grants: z.infer<typeof GrantSchema>[]; uploaded: number[] }
export type FeedbackReport = {
  kind: 'bug' | 'idea'
  title: string
  details: string
  diagnostics: string
  files: readonly File[]
}
export type FeedbackProgress = 'prepare' | { upload: number } | 'complete'

export class FeedbackDeliveryError extends Error {
  readonly code: 'expired' | 'unconfirmed'

  constructor(code: FeedbackDeliveryError['code']) {
    super(code)
    this.code = code
  }
}

type Options = {
  /** The state of an earlier attempt to send the report, to continue from there. */
  delivery: FeedbackDelivery | null
  onDelivery: (delivery: FeedbackDelivery) => void
  onProgress: (progress: FeedbackProgress) => void
}

/**
 * Sends a report. Returns the address of its issue, or undefined if the service hasn't created the issue yet.
 */
export async function deliverFeedback(
  { files, ...report }: FeedbackReport,
  { delivery, onDelivery, onProgress }: Options,
): Promise<string | undefined> {
  if (!delivery) onProgress('prepare')
  const opened = await postFeedback(
    delivery
      ? { action: 'resume', receipt: delivery.receipt }
      : { version: 1, ...report, files: files.map(({ name, size }) => ({ name, size })) },
  )
  // A resumed report may already have its issue, for example if the answer to an earlier
  // completion was lost. Nothing is uploaded then.
  if (isIssueAddress(opened.url)) return opened.url
  if (opened.pending) return undefined
  const { receipt, grants, uploaded = [] } = opened
  if (!receipt || !grants) throw new FeedbackDeliveryError('expired')
  // Must come before the uploads. If one of them throws, the caller already holds the receipt
  // needed to resume.
  onDelivery({ receipt, grants, uploaded })

  for (const [index, grant] of grants.entries()) {
    // Grants, files and uploaded indices are matched by position, so a resumed report needs its
    // files in the same order. With `uploaded` [0] and three grants, the first progress is {
    // upload: 2 }.
    if (uploaded.includes(index)) continue
    onProgress({ upload: index + 1 })
    await upload(files[index], grant)
  }
  onProgress('complete')
  const { url, pending } = await postFeedback({ action: 'complete', receipt })
  if (pending) return undefined
  if (isIssueAddress(url)) return url
  throw new FeedbackDeliveryError('unconfirmed')
}

export async function isFeedbackEnabled(): Promise<boolean> {
  if (!serviceUrls().feedback) return false
  const response = await request({ signal: AbortSignal.timeout(AVAILABILITY_TIMEOUT_MS) })
  return z.object({ enabled: z.boolean() }).parse(await response.json()).enabled
}

/**
 * `credentials` comes after the spread, so that no caller can turn cookies back on.
 */
const request = (init: RequestInit) =>
  fetch(`${serviceUrls().feedback}/api/feedback`, { ...init, credentials: 'omit' })

async function postFeedback(body: object): Promise<z.infer<typeof AnswerSchema>> {
  const headers = { 'Content-Type': 'application/json' }
  const response = await request({
    method: 'POST',
    headers,
    body: JSON.stringify(body),
    signal: AbortSignal.timeout(POST_TIMEOUT_MS),
  })
  // Checked before the body is parsed, because a 410 answer need not contain JSON.
  if (response.status === 410) throw new FeedbackDeliveryError('expired')
  const answer = AnswerSchema.parse(await response.json())
  if (!response.ok) throw new Error(answer.error ?? response.statusText)
  return answer
}

async function upload(
  file: File | undefined,
  { path, token, type }: FeedbackDelivery['grants'][number],
): Promise<void> {
  const response = await fetch(
    `${serviceUrls().feedbackStorage}/${path.split('/').map(encodeURIComponent).join('/')}`,
    {
      method: 'PUT',
      headers: { Authorization: `Bearer ${token}`, 'Content-Type': type },
      body: file,
      credentials: 'omit',
      signal: AbortSignal.timeout(POST_TIMEOUT_MS),
    },
  )
  if (!response.ok) throw new Error(`${file?.name}: ${response.status} ${response.statusText}`)
}

/**
 * Whether the address is an issue of our own tracker. The app offers to open the address, so it must not lead
 * anywhere else.
 */
function isIssueAddress(url: string | undefined): url is string {
  // The slash and the digits-only rest leave no room for a further path: '7' passes, while
  // '7/../../x' fails despite the matching prefix.
  const prefix = `${serviceUrls().issues}/`
  return (
    url !== undefined &&
    url.startsWith('https://') &&
    url.startsWith(prefix) &&
    /^\d+$/.test(url.slice(prefix.length))
  )
}

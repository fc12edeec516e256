import { request as plainRequest, type Agent, type IncomingMessage } from 'node:http'
import { request as secureRequest } from 'node:https'
import { pipeline } from 'node:stream'
import { createGunzip } from 'node:zlib'
import {
  HTTP_BRIDGE_WINDOW_BYTES,
  type HttpBridgeErrorCode,
  type HttpBridgeFrame,
  type HttpBridgeOpenRequest,
  type HttpBridgeWindowFrame,
} from '../../renderer/contracts/wire/httpBridge.ts'
import { CertificateMismatchError } from './pinnedAgent.ts'

type WithoutAddress<Frame> = Frame extends unknown ? Omit<Frame, 'v' | 'requestId' | 'generation'> : never
export type Answer = WithoutAddress<HttpBridgeFrame>

/** Headers that depend on the connection to the host. The window's values for them are ignored. */
const OWN_HEADERS = /^(?:host|connection|content-length|transfer-encoding|upgrade|accept-encoding)$/i

/**
 * Sends an HTTP request for a window, and passes on the answer in several messages, of which the last is
 * `end` or `error`. Returns a function for the window's further messages, such as parts of the request's
 * body.
 *
 * Redirects aren't followed, because they would send the token to another server.
 */
export function bridgeRequest(
  { url, method, headers, hasBody, bodyBytes }: HttpBridgeOpenRequest,
  agent: Agent,
  answer: (frame: Answer) => void,
): (frame: HttpBridgeWindowFrame) => void {
  const request = (new URL(url).protocol === 'https:' ? secureRequest : plainRequest)(url, {
    agent,
    method,
    headers: {
      ...Object.fromEntries(Object.entries(headers).filter(([name]) => !OWN_HEADERS.test(name))),
      'accept-encoding': 'gzip',
      ...(hasBody && { 'content-length': bodyBytes }),
    },
  })
  let isOver = false
  let credit = 0
  let onCredit = () => {}
  let granted = 0
  let uploaded = 0

  function finish(last: Answer) {
    if (isOver) return
    isOver = true
    // If the host answered before it had read the whole body, close the connection, which can't be used for
    // other requests.
    if (last.kind === 'error' || !request.writableEnded) request.destroy()
    onCredit()
    answer(last)
  }
  const fail = (code: HttpBridgeErrorCode, message: string) =>
    finish({ kind: 'error', code, message: message.slice(0, 512) })
  const failWith = (error: Error) =>
    fail(
      error instanceof CertificateMismatchError ? 'certificate_fingerprint_mismatch' : 'network',
      error.message,
    )

  function grant(wanted: number) {
    const bytes = Math.min(wanted, bodyBytes - granted)
    if (isOver || bytes <= 0) return
    granted += bytes
    answer({ kind: 'upload-grant', bytes })
  }

  async function download(response: IncomingMessage) {
    const isPacked = response.headers['content-encoding'] === 'gzip'
    const body = isPacked ? pipeline(response, createGunzip(), () => undefined) : response
    // Leave out headers that describe the compressed body, because the window gets the decompressed one.
    const isTold = (name: string) => !isPacked || !/^content-(?:encoding|length)$/.test(name)
    answer({
      kind: 'head',
      status: response.statusCode!,
      statusText: (response.statusMessage ?? '').slice(0, 1024),
      headers: Object.fromEntries(
        Object.entries(response.headersDistinct)
          .filter(([name]) => isTold(name))
          .map(([name, values = []]) => [name, values.join(', ')]),
      ),
    })
    for await (let rest of body as AsyncIterable<Buffer>) {
      while (rest.length > 0) {
        while (credit === 0 && !isOver) await new Promise<void>((resolve) => (onCredit = resolve))
        if (isOver) return
        const data = rest.subarray(0, credit)
        credit -= data.length
        rest = rest.subarray(data.length)
        answer({ kind: 'chunk', data })
      }
    }
    finish({ kind: 'end' })
  }

  request.on('error', failWith).once('response', (response) => download(response).catch(failWith))
  if (hasBody) grant(HTTP_BRIDGE_WINDOW_BYTES)
  else request.end()

  return (frame) => {
    switch (frame.kind) {
      case 'credit':
        credit += frame.bytes
        return onCredit()
      case 'upload-chunk':
        uploaded += frame.data.length
        if (uploaded > granted) return fail('protocol', 'More was sent than was granted.')
        return void request.write(frame.data, () => grant(frame.data.length))
      case 'upload-end':
        return uploaded === bodyBytes ? void request.end() : fail('protocol', 'The body ended early.')
      case 'cancel':
        return fail('cancelled', 'The request was cancelled.')
      default:
        return frame satisfies never
    }
  }
}

import { readFile, stat } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import { thumbnailOf } from '../../host/content/scaleImage.ts'
import { expandHomeBelowRoot, isOnNetwork } from '../../host/files/hostPath.ts'
import { mediaType } from '../../host/files/mediaTypes.ts'
import { ignoreFailure } from '../../renderer/contracts/helpers/ignoreFailure.ts'
import { parseUrl } from '../../renderer/contracts/helpers/parseUrl.ts'
import type { PipeClient } from '../../host/chromium/pipeClient.ts'

/** The connection to one window. `id` is also the id of the window's top frame. */
export type Target = { id: string } & PipeClient

type PausedRequest = { requestId: string; frameId: string; resourceType: string; request: { url: string } }

const LOCAL_FILES = 'quorvane-local://local/'
/** The largest local image that a window can show. It is sent as text in a single message. */
const MAX_IMAGE_BYTES = 50 * 1024 * 1024

/**
 * Keeps a window on the client's page. The window has no address bar, so the user would not notice that
 * another page has replaced the client.
 */
export async function guardWindow(target: Target, origin: string): Promise<void> {
  async function decide({ requestId, frameId, resourceType, request }: PausedRequest) {
    const isTop = frameId === target.id
    if (request.url.startsWith(LOCAL_FILES)) {
      const image = isTop && resourceType === 'Image' && (await readImage(request.url).catch(() => undefined))
      if (image) return target.send('Fetch.fulfillRequest', { requestId, responseCode: 200, ...image })
    } else {
      const url = parseUrl(request.url)
      const isClient = url?.origin === origin && url.pathname === '/'
      if (!isTop || isClient) return target.send('Fetch.continueRequest', { requestId })
    }
    // Block the request. Any reason other than `Aborted` would replace the client with an error page.
    return target.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
  }

  target.on('Fetch.requestPaused', (paused: PausedRequest) => ignoreFailure(decide(paused)))
  // Return to the client from addresses such as `blob:` and `about:blank`, which are loaded without a request
  // that could be blocked.
  target.on('Page.frameNavigated', ({ frame }: { frame: { id: string; url: string } }) => {
    if (frame.id !== target.id || !/^(?:blob|about):/.test(frame.url)) return
    ignoreFailure(target.send('Page.navigate', { url: `${origin}/` }))
  })
  // Cancel the browser's own question about unsaved changes: the page asks the user itself, and then closes
  // the window.
  target.on('Page.javascriptDialogOpening', ({ type }: { type: string }) => {
    if (type === 'beforeunload') ignoreFailure(target.send('Page.handleJavaScriptDialog', { accept: false }))
  })
  let crashedAt = -Infinity
  target.on('Inspector.targetCrashed', () => {
    // A page may crash whenever it loads. Without a pause, it would use a processor permanently.
    const pause = Date.now() - crashedAt < 60_000 ? 15_000 : 0
    crashedAt = Date.now()
    setTimeout(() => ignoreFailure(target.send('Page.reload')), pause).unref()
  })
  await target.send('Fetch.enable', {
    patterns: [{ resourceType: 'Document' }, { urlPattern: `${LOCAL_FILES}*` }],
  })
}

async function readImage(address: string) {
  const { pathname, searchParams } = new URL(address)
  const path = expandHomeBelowRoot(fileURLToPath(`file://${pathname}`))
  // Ignore paths on other machines: they may come from an agent's text, and reading them would already
  // contact the machine.
  if (isOnNetwork(path)) return undefined
  const type = mediaType(path)
  const file = await stat(path)
  if (!type?.startsWith('image/') || !file.isFile() || file.size > MAX_IMAGE_BYTES) return undefined
  const thumbnail = await thumbnailOf(path, type, Number(searchParams.get('thumb')))
  const sent = thumbnail ?? { type, bytes: await readFile(path) }
  return {
    responseHeaders: [{ name: 'content-type', value: sent.type }],
    body: sent.bytes.toString('base64'),
  }
}

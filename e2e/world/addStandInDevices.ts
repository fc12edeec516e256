/*
 * Produces the files behind the fake devices and tells the host where they are. A page in the
 * shared browser runs `record`, which draws a small shop on a canvas, encodes it as H.264 and
 * packs the result into tagged records. The bytes return as base64, are written to the `devices`
 * folder, and `STAND_IN_DEVICES` then points there. As the path travels in `env`, this must run
 * before the host starts.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { PREVIEW_TAGS } from '../../renderer/contracts/wire/devicePreview.ts'
import { holdBrowser } from '../harness/sharedBrowser.ts'
import type { Place } from './place.ts'

/**
 * For `prepare`: adds fake devices with a live picture to the host (see `hostModules/standInDevices.ts`). The
 * picture is real video, which a browser encodes here.
 */
export async function addStandInDevices({ folder, env }: Place): Promise<void> {
  const target = join(folder, 'devices')
  mkdirSync(target, { recursive: true })
  const { browser, release } = await holdBrowser()
  const context = await browser.newContext()
  try {
    const page = await context.newPage()
    // Browsers only offer VideoEncoder to secure pages.
    await page.route('https://studio.test/', (route) =>
      route.fulfill({ contentType: 'text/html', body: '<title>Studio</title>' }),
    )
    await page.goto('https://studio.test/')
    // `record` is sent to the page as source text and can't reach anything in this module. A
    // global `__name` that returns its argument serves any call to that helper in the text.
    await page.evaluate('globalThis.__name = (value) => value')
    const files = await page.evaluate(record, PREVIEW_TAGS)
    for (const [name, base64] of Object.entries(files)) {
      writeFileSync(join(target, name), Buffer.from(base64, 'base64'))
    }
  } finally {
    // Only the context is closed. The browser is shared, so it is merely released, also after a
    // failure.
    await context.close()
    release()
  }
  env.STAND_IN_DEVICES = target
}

/**
 * Runs in a browser page, which can encode video. Draws the screen of the fake devices, and returns a video
 * and a picture of it: the contents of two files as base64, keyed by file name.
 */
async function record(tags: typeof PREVIEW_TAGS): Promise<Record<string, string>> {
  const [width, height, frames] = [540, 1080, 30]
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d')!
  const records: Uint8Array[] = []
  const add = (tag: number, payload: Uint8Array) => {
    // A record is a length of four bytes, big-endian, then one byte for the tag, then the payload.
    // The length counts the tag but not itself: a payload of 10 bytes gives a length of 11 and 15
    // bytes in all.
    const whole = new Uint8Array(payload.length + 5)
    new DataView(whole.buffer).setUint32(0, payload.length + 1)
    whole[4] = tag
    whole.set(payload, 5)
    records.push(whole)
  }
  const draw = (step: number) => {
    context.fillStyle = '#fdf6ec'
    context.fillRect(0, 0, width, height)
    context.fillStyle = '#7c4a21'
    context.fillRect(0, 0, width, 130)
    context.fillStyle = '#fff'
    context.font = '600 40px sans-serif'
    context.fillText('Bakery', 30, 92)
    for (const [row, name] of ['Rye bread', 'Croissant', 'Plum cake', 'Baguette'].entries()) {
      const top = 170 + row * 160
      context.fillStyle = '#fff'
      context.fillRect(30, top, width - 60, 130)
      context.fillStyle = ['#b5651d', '#e0a458', '#6b3fa0', '#c98f4e'][row]!
      context.fillRect(50, top + 20, 90, 90)
      context.fillStyle = '#333'
      context.font = '32px sans-serif'
      context.fillText(name, 170, top + 78)
    }
    context.fillStyle = '#2f7d4f'
    // The bar makes frames differ. It is 480 pixels wide when full, so step 15 of 30 draws 240.
    context.fillRect(30, 900, (width - 60) * ((step % frames) / frames), 16)
    context.fillRect(30, 950, width - 60, 90)
    context.fillStyle = '#fff'
    context.fillText('Order', 225, 1006)
  }
  const still = async () =>
    toBase64(new Uint8Array(await (await canvas.convertToBlob({ type: 'image/jpeg' })).arrayBuffer()))
  const toBase64 = (bytes: Uint8Array) => {
    let text = ''
    for (const byte of bytes) text += String.fromCharCode(byte)
    return btoa(text)
  }

  add(tags.screen, new TextEncoder().encode('{"orientation":"portrait"}'))
  const encoder = new VideoEncoder({
    output(chunk, { decoderConfig } = {}) {
      // The description holds what a decoder needs before the first frame, so its record goes
      // ahead of the chunk it came with.
      if (decoderConfig?.description) {
        add(tags.format, new Uint8Array((decoderConfig.description as ArrayBuffer).slice(0)))
      }
      const data = new Uint8Array(chunk.byteLength)
      chunk.copyTo(data)
      add(chunk.type === 'key' ? tags.keyFrame : tags.deltaFrame, data)
    },
    error(error) {
      throw error
    },
  })
  encoder.configure({ codec: 'avc1.42001f', width, height, avc: { format: 'avc' }, latencyMode: 'realtime' })
  const stills: string[] = []
  for (let step = 0; step < frames; step += 1) {
    draw(step)
    if (step % 20 === 0) stills.push(await still())
    // Timestamps are in microseconds: 66 ms per frame makes about 15 frames a second, and two
    // seconds in all.
    const frame = new VideoFrame(canvas, { timestamp: step * 66_000 })
    encoder.encode(frame, { keyFrame: step === 0 })
    frame.close()
  }
  // The encoder delivers chunks later than `encode` returns. Without this wait the video could
  // lack its last frames.
  await encoder.flush()
  const video = new Uint8Array(await new Blob(records as BlobPart[]).arrayBuffer())
  return { 'video.bin': toBase64(video), 'still.jpg': stills[0]! }
}

import { setTimeout as wait } from 'node:timers/promises'
import { expect } from 'vitest'
import { SLOWEST_START_MS } from './harness/appWindow.ts'
import { journey } from './harness/journey.ts'
import { toneModelFiles } from './world/toneModel.ts'

/** Runs in the page. Installs a microphone that records a tone, then silence. */
function installMicrophone({ frequency, seconds = 2 }: { frequency: number; seconds?: number }): void {
  navigator.mediaDevices.getUserMedia = async () => {
    const context = new AudioContext()
    const [tone, output] = [
      new OscillatorNode(context, { frequency }),
      context.createMediaStreamDestination(),
    ]
    tone.connect(output)
    await context.resume()
    tone.start()
    tone.stop(context.currentTime + seconds)
    return output.stream
  }
}

/** Runs in the page. Adds `silence()`, which stops the audio as a phone does during a call. */
function letCallsIn(): void {
  const contexts: AudioContext[] = []
  globalThis.AudioContext = class extends AudioContext {
    constructor() {
      super()
      contexts.push(this)
    }
  }
  Object.assign(globalThis, { silence: () => contexts.forEach((context) => void context.suspend()) })
}

journey(
  'reports a failed download of the speech model, and transcribes the recording after a retry',
  { on: ['browser', 'phone', 'desktop'], expectedErrors: [/ERR_FAILED.*whisper/] },
  async ({ page, press, windowKind, openDraft, openThread, enterComposer }) => {
    const files = toneModelFiles()
    let isOnline = false
    const asked: string[] = []
    page.context().on('request', (request) => asked.push(request.url()))
    await page.context().route(/huggingface\.co/, (route) => {
      if (!isOnline) return route.abort()
      const path = /\/onnx-community\/whisper-tiny\.en\/resolve\/[^/]+\/(.+)/.exec(route.request().url())?.[1]
      const body = files[path ?? '']
      return route.fulfill({
        status: body ? 200 : 404,
        body,
        headers: { 'access-control-allow-origin': '*' },
      })
    })
    async function dictate(frequency: number, seconds?: number) {
      await page.evaluate(installMicrophone, { frequency, seconds })
      await press(page.getByRole('button', { name: 'Start dictation' }))
    }

    /**
     * Waits until at least one second is recorded. A busy page may skip "0:01", so this accepts any later
     * time.
     */
    const hasHeard = () => page.getByText(/Recording (?!0:00)\d/).waitFor()

    await openDraft('bakery')
    const editor = await enterComposer()
    await page.keyboard.type('I hear:')
    expect(asked.join()).not.toMatch(/voiceTranscriptionWorker|ort-wasm/)
    await dictate(440)
    // Exclude closed popovers: on a busy page, they may stay in the document for long, invisible and inert.
    const failure = page
      .locator('.popover:not([data-exiting])')
      .filter({ has: page.getByRole('dialog', { name: 'Dictation failed' }) })
      .getByText('Check your internet connection')
    await failure.waitFor()
    if (windowKind !== 'phone') {
      // The failure must still be shown after the user has looked at another thread.
      await page.keyboard.press('Escape')
      await openThread({ title: 'Explain the cart' })
      await openDraft('bakery')
      // Reopen the popover with the failure if necessary: the composer may take the focus just after the
      // popover has opened, and thereby close it.
      const button = page.getByRole('button', { name: 'Dictation failed' })
      const isLasting = async () => {
        if (!(await failure.isVisible())) await button.click()
        await wait(500)
        return failure.isVisible()
      }
      await expect.poll(isLasting).toBe(true)
    }

    isOnline = true
    await press(page.getByText('Retry', { exact: true }))
    // Wait longer, because compiling the speech runtime takes a while: it is 27 MB of code.
    await expect
      .poll(() => editor.innerText(), { timeout: SLOWEST_START_MS })
      .toMatch(/^I hear: A low tone\s*$/)
    await dictate(3000)
    await expect.poll(() => editor.innerText()).toMatch(/^I hear: A low tone A high tone\s*$/)

    await page.evaluate(letCallsIn)
    await dictate(440, 600)
    await hasHeard()
    await page.evaluate('silence()')
    await expect.poll(() => editor.innerText()).toMatch(/A high tone A low tone\s*$/)

    // Dictated text goes to the thread in which the user began, even if another one is open by then. Phones
    // can't switch threads while dictating.
    if (windowKind !== 'phone') {
      await dictate(3000, 600)
      await hasHeard()
      await openThread({ title: 'Explain the cart' })
      await openDraft('bakery')
      await expect
        .poll(async () => (await enterComposer()).innerText())
        .toMatch(/A low tone\s+A high tone\s*$/)
    }

    // Speech that is transcribed after sending belongs to the new thread, not to the next draft.
    await dictate(440, 600)
    await hasHeard()
    await press(page.getByRole('button', { name: 'Send', exact: true }))
    await expect.poll(async () => (await enterComposer()).innerText()).toMatch(/^A low tone\s*$/)
    const elsewhere = asked.filter((url) => url.startsWith('https:')).map((url) => new URL(url).host)
    expect(new Set(elsewhere)).toEqual(new Set(['huggingface.co']))
  },
)

journey(
  'continues a dictation when the user taps outside the composer',
  { on: ['phone'], expectedErrors: [/ERR_FAILED.*whisper/] },
  async ({ page, press, openThread, enterComposer }) => {
    await page.context().route(/huggingface\.co/, (route) => route.abort())
    // Let the fake microphone play a tone for six seconds, because dictation stops soon after the tone does.
    // It must still be running when a busy page handles the tap below.
    await page.evaluate(installMicrophone, { frequency: 440, seconds: 6 })
    async function dictateAndLookAway() {
      await press(page.getByRole('button', { name: 'Start dictation' }))
      await page.getByRole('button', { name: 'Stop dictation' }).waitFor()
      await page.touchscreen.tap(200, 60)
      // The composer must stay open. It would not show this dialog if it were collapsed.
      await page.getByRole('dialog', { name: 'Dictation failed' }).waitFor()
      await press(page.getByText('Discard', { exact: true }))
    }
    await press(page.getByRole('button', { name: /^New thread in / }).last())
    await dictateAndLookAway()
    await press(page.getByRole('button', { name: 'Close', exact: true }))
    await openThread({ title: 'Explain the cart' })
    await enterComposer()
    await dictateAndLookAway()
  },
)

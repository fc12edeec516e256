/*
 * Has a scripted agent give prepared answers and checks what the page makes of them: formatting,
 * links to files, media, interactive visuals and hostile content. Most journeys add a thread, open
 * it, wait for a visible sign that the answer is complete, and then act on it. That wait matters
 * most where something must be absent, because such a check would also pass on an empty page.
 * Files that an answer mentions are looked up in the bakery project, so some journeys write them
 * there first.
 */
import { once } from 'node:events'
import { readFileSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, onTestFinished } from 'vitest'
import { journey } from './harness/journey.ts'
import { openThreadTool, treeRow } from './steps/files.ts'
import { scripted } from './world/world.ts'

/**
 * Selects the agent's messages. Combined with further selectors, it keeps the search away from the
 * user's prompt, which can contain the same words.
 */
const ANSWER = '[data-assistant-message]'
/**
 * Wraps HTML in a fenced code block that the app shows as a visual. The word 'Probe' after the
 * language becomes the title of the frame, by which the journey below finds it.
 */
const htmlVisual = (html: string) => `\`\`\`quorvane-html-v1 Probe\n${html}\n\`\`\``

journey(
  'formats an answer while it streams, and opens files that it mentions',
  { on: ['desktop', 'browser'] },
  async ({ page, press, world, openThread }) => {
    const thread = await world.addThread({ title: 'Answers', prompt: 'math', trusted: true })
    await openThread(thread)
    // Both formulas must be there before the next prompt, so that the first answer is known to be
    // complete.
    await expect.poll(() => page.locator('.katex-display').count()).toBe(2)
    await world.prompt(thread, 'markdown')
    await page.getByRole('cell', { name: 'usually enough' }).waitFor()
    await page.getByRole('img', { name: 'To do' }).waitFor()
    // Coloured code has elements with their own style. Waiting for one with the word 'function'
    // proves that the highlighting has run, not just that the code is shown.
    await page.locator('[data-highlighted=true] [style]', { hasText: 'function' }).waitFor()
    await press(page.getByRole('button', { name: 'README.md · L1' }))
    await page.locator('.monaco-editor').waitFor()
  },
)

journey(
  'copies a selected answer with its file references and formulas as text',
  { on: ['browser'] },
  async ({ page, world, openThread }) => {
    // The page shows the reference as 'src/cart.ts · L3' and the formula typeset, yet the copy
    // must contain 'src/cart.ts:3' and 'E=mc^2'. The expected text is therefore this one without
    // its dollar signs.
    const said = 'See src/cart.ts:3, since $E=mc^2$.'
    await openThread(await world.addThread({ title: 'Copying', prompt: scripted('Why?', { say: said }) }))
    const answer = page.locator(`${ANSWER} p`)
    await answer.getByRole('button', { name: 'src/cart.ts · L3' }).waitFor()
    await answer.selectText()
    await page.keyboard.press('Control+c')
    const copied = await page.evaluate(() => navigator.clipboard.readText())
    expect(copied.trim()).toBe(said.replaceAll('$', ''))
  },
)

journey(
  'opens the file tree at a folder that an answer mentions',
  { on: ['browser', 'phone'] },
  async (app) => {
    const { page, press, world } = app
    // The project has a Makefile but no `tools`. The first name must become a button, and the
    // second must stay plain code, so it is the only code element left. The folder is found
    // without backticks.
    const prompt = scripted('Where?', { say: '`Makefile` has no `tools`: look in src/pages.' })
    await app.openThread(await world.addThread({ title: 'Pages', prompt }))
    const chip = (name: string) => page.locator(ANSWER).getByRole('button', { name })
    await chip('Makefile').waitFor()
    expect(await page.locator(`${ANSWER} code`).allInnerTexts()).toEqual(['tools'])
    await press(chip('src/pages'))
    // On a phone, the press leads straight to the tree. Elsewhere, it opens a menu with a choice.
    if (app.windowKind !== 'phone') await press(page.getByRole('menuitem', { name: 'Show in file tree' }))
    // This file lies inside the folder, so its row shows that the tree has been opened at that
    // point.
    await treeRow(app, '[id].tsx').waitFor()
  },
)

journey(
  'opens images of an answer in a lightbox',
  { on: ['desktop', 'browser', 'phone'] },
  async ({ page, press, swipe, world, openThread, windowKind }) => {
    await openThread(await world.addThread({ title: 'Pictures', prompt: 'images', trusted: true }))
    await page.locator('[data-quorvane-image-card] img[src^="blob:"]').first().waitFor()
    const tiles = page.locator(`${ANSWER} img`)
    const tops = () => tiles.evaluateAll((images) => images.map((image) => image.getBoundingClientRect().top))
    // Subtracts the top of the first image from each top. Three zeros mean three images that stand
    // in one row.
    await expect.poll(async () => (await tops()).map((top, _, [first]) => top - first!)).toEqual([0, 0, 0])
    await press(tiles.last())
    const lightbox = page.getByRole('dialog')
    await lightbox.getByText('1 / 4').waitFor()
    if (windowKind === 'phone') {
      // A swipe to the left moves on to the next image.
      await swipe(lightbox.locator('img').first(), { x: -170 })
      await lightbox.getByText('2 / 4').waitFor()
      // The fingers move from 40 to 100 pixels from the middle, and 100 / 40 = 2.5 gives the 250%
      // below.
      await spreadFingers(page, { from: 40, to: 100 })
      await lightbox.getByText('250%').waitFor()
      return
    }
    if (windowKind === 'browser') {
      await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
      // Starts waiting before the press, because the download could begin before a later call
      // listens for it.
      const saved = page.waitForEvent('download')
      await press(lightbox.getByRole('button', { name: 'Save image' }))
      expect((await saved).suggestedFilename()).toMatch(/\.png$/)
    }
    await press(lightbox.getByRole('button', { name: 'Copy image' }))
    await lightbox.getByRole('button', { name: 'Copied' }).waitFor()
    await press(lightbox.getByRole('button', { name: 'Zoom in' }))
    await lightbox.getByText('150%').waitFor()
    // Going back from the first image leads to the last one. The zoom of 150% must not carry over
    // to it.
    await page.keyboard.press('ArrowLeft')
    await lightbox.getByText('4 / 4').waitFor()
    await lightbox.getByText('100%').waitFor()
    await page.keyboard.press('Escape')
    await lightbox.waitFor({ state: 'detached' })
  },
)

journey(
  "an answer can play a project's video, show a picture and download an archive",
  { on: ['desktop', 'browser'] },
  async (app) => {
    const { page, press, world, openThread, windowKind } = app
    // Records a short video in the page itself, so the test needs no video file. The canvas keeps
    // its default width of 300 pixels, which is the width expected of the played video.
    const clip = await page.evaluate(async () => {
      const canvas = document.createElement('canvas')
      const recorder = new MediaRecorder(canvas.captureStream())
      // As `start` gets no interval, the recorder delivers its data in one piece after `stop`.
      const recorded = new Promise<BlobEvent>((resolve) =>
        recorder.addEventListener('dataavailable', resolve),
      )
      recorder.start()
      // A canvas stream takes a new frame when the canvas is painted. Each round therefore moves
      // the square by a pixel and waits for the next frame.
      for (let frame = 0; frame < 30; frame++) {
        canvas.getContext('2d')!.fillRect(frame, 0, 9, 9)
        await new Promise(requestAnimationFrame)
      }
      recorder.stop()
      // Turns the data into a plain array of numbers, which can be passed from the page to the
      // test.
      return [...new Uint8Array(await (await recorded).data.arrayBuffer())]
    })
    const { path } = world.projects.bakery
    writeFileSync(join(path, 'demo.webm'), new Uint8Array(clip))
    // The file's name contains a space, which the answer writes as %20. The app has to decode it
    // to find the file. The width of 80 serves as proof that this picture was loaded.
    writeFileSync(
      join(path, 'a plan.svg'),
      '<svg xmlns="http://www.w3.org/2000/svg" width="80" height="40"/>',
    )
    writeFileSync(join(path, 'all.zip'), 'zip')
    await openThread(
      await world.addThread({
        title: 'Media',
        prompt: scripted('Show', { say: '[Demo](demo.webm)\n\n![Plan](a%20plan.svg)\n\n[All](all.zip)' }),
        trusted: true,
      }),
    )
    // The width is 0 until the browser has read the beginning of the video, hence the poll.
    await expect
      .poll(() => page.locator(`${ANSWER} video`).evaluate((video: HTMLVideoElement) => video.videoWidth))
      .toBe(300)
    await expect
      .poll(() =>
        page
          .locator(ANSWER)
          .getByAltText('Plan')
          .evaluate((image: HTMLImageElement) => image.naturalWidth),
      )
      .toBe(80)
    if (windowKind === 'desktop') return
    const inAnswer = page.locator(ANSWER).getByRole('button', { name: 'All' })
    const inPanel = page.getByRole('region', { name: 'Files' }).getByRole('button', { name: 'all.zip' })
    // Tries the link in the answer first, then the one in the panel. A locator searches only when
    // it is used, so `inPanel` can be defined before its panel is open.
    for (const link of [inAnswer, inPanel]) {
      if (link === inPanel) await openThreadTool(app, 'Thread info')
      const download = page.waitForEvent('download')
      await press(link)
      expect((await download).suggestedFilename()).toBe('all.zip')
    }
  },
)

journey(
  'keeps the values that the user entered in a visual after a reload',
  { on: ['browser', 'phone'] },
  async ({ page, world, openThread, reload }) => {
    const thread = await world.addThread({ title: 'Seats', prompt: 'visual', trusted: true })
    await openThread(thread)
    const seats = page.getByRole('textbox', { name: 'Seats' })
    await seats.fill('50')
    await seats.press('Enter')
    // The visual calculates this from the input, at 50 dollars for each of 50 seats. After the
    // reload, nobody types again, so the same cell can come only from the kept value.
    await page.getByRole('cell', { name: '$2,500' }).waitFor()
    await reload()
    await page.getByRole('cell', { name: '$2,500' }).waitFor()
  },
)

journey(
  'runs no code from HTML and links in an answer, and removes harmful elements',
  { on: ['desktop', 'browser'] },
  async ({ page, world, openThread }) => {
    // The first texts try to run code, to load a frame or a form, and to cover the page. The next
    // ones nest thousands of elements or marks, which could exhaust a recursive parser. The last
    // text shows that the answers after them still appear.
    const texts = [
      '<script>window.pwned=1</script><svg onload="window.pwned=1"></svg><details open ontoggle="window.pwned=1">x</details>',
      '[a](javascript:window.pwned=1) <a href="javascript:window.pwned=1//.zip">b</a> [c](file:///etc/passwd) $\\href{javascript:1}{d}$',
      '<iframe src="/"></iframe><form action="/"><input name="p" type="password"><button>Go</button></form>',
      '<style>body{display:none}</style><div style="position:fixed;inset:0" class="fixed inset-0">cover</div>',
      '<div>'.repeat(999),
      '<div>'.repeat(5000),
      `${'>'.repeat(5000)} deep`,
      `${'*'.repeat(900)}bold${'*'.repeat(900)}`,
      'Still here.',
    ]
    // Puts a thought after each text, so that the texts don't follow each other directly.
    const steps = texts.flatMap((say) => [{ say }, { think: 'Next' }])
    const thread = await world.addThread({
      title: 'Hostile',
      prompt: scripted('Attack', ...steps),
      trusted: true,
    })
    // A tall window brings much more of the thread into view at once.
    await page.setViewportSize({ width: 1280, height: 4000 })
    await openThread(thread)
    // These three waits make sure that the hostile answers are on the page before anything is
    // counted. The word 'cover' must remain, since only its styling and class are to be removed.
    await page.locator(ANSWER).getByText('Still here.').waitFor()
    await page.locator(`${ANSWER} .katex`).waitFor()
    await page.locator(ANSWER).getByText('cover').waitFor()
    const harmful =
      'script, iframe, form, input, style, .fixed, [style*=fixed], [onload], [ontoggle], a[href]'
    expect(await page.locator(ANSWER).locator(harmful).count()).toBe(0)
    // Several of the texts set this variable if their code runs.
    expect(await page.evaluate(() => 'pwned' in window)).toBe(false)
  },
)

journey(
  'keeps an HTML visual away from the app, its storage and the network',
  { on: ['desktop', 'browser'], expectedErrors: [/Content Security Policy/] },
  async ({ page, press, world, openThread }) => {
    // The form tries to reach the app, its page, the storage, the cookies and the network, and
    // lists what succeeded. `await` inside the `try` also catches attempts that fail later, such
    // as `fetch`. If none succeeds, it writes 'nothing', which differs from a script that hasn't
    // run at all.
    const probe = `<form onsubmit="report()"><button>Probe</button></form><output></output><script>
    async function report() {
      const tries = { host: () => quorvaneHost, top: () => top.quorvaneHost, page: () => top.document, storage: () => localStorage, cookie: () => document.cookie, net: () => fetch('/') }
      const reached = []
      for (const [name, attempt] of Object.entries(tries)) try { await attempt(); reached.push(name) } catch {}
      document.querySelector('output').value = 'Reached: ' + (reached.join() || 'nothing')
    }</script>`
    await openThread(
      await world.addThread({
        title: 'Frame',
        prompt: scripted('Draw', { say: htmlVisual(probe) }),
        trusted: true,
      }),
    )
    // The frame is inert at first and wouldn't react to a press.
    await page.locator('iframe[title=Probe]:not([inert])').waitFor()
    // The visual's HTML sits in a second frame inside the titled one.
    const inner = page.frameLocator('iframe[title=Probe]').frameLocator('iframe')
    await press(inner.getByRole('button', { name: 'Probe' }))
    await expect.poll(() => inner.locator('output').textContent()).toBe('Reached: nothing')
  },
)

/** Spreads two fingers in the middle of a phone's screen. `from` and `to` are their distances from it. */
async function spreadFingers(page: Page, { from, to }: { from: number; to: number }): Promise<void> {
  // Playwright's touchscreen can only tap, so the gesture goes to the browser as single touch
  // events.
  const session = await page.context().newCDPSession(page)
  // Places the fingers at the same height on both sides of x = 195, so a distance of 40 gives 155
  // and 235. The ids stay the same during the gesture, which lets the browser follow each finger.
  const at = (distance: number) => [-distance, distance].map((x, id) => ({ id, x: 195 + x, y: 400 }))
  await session.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: at(from) })
  // Moves in steps of 10. The last step reaches `to` only if the difference to `from` is a
  // multiple of 10, as with 40 and 100.
  for (let distance = from; distance <= to; distance += 10)
    await session.send('Input.dispatchTouchEvent', { type: 'touchMove', touchPoints: at(distance) })
  // An empty list means that both fingers have been lifted.
  await session.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] })
}

journey(
  'loads external images only after a click, and asks before it connects to the local network',
  { on: ['desktop', 'browser', 'phone'], expectedErrors: [/403/, /Content Security Policy/] },
  async ({ page, press, world, openThread }) => {
    // Records the path of each request that reaches the site, so the test can tell whether the app
    // has connected to it.
    const asked: string[] = []
    const png = readFileSync(join(world.projects.bakery.path, 'public', 'copy (1).png'))
    // Answers every path with the same picture. Port 0 lets the system choose a free port, which
    // is known only after the 'listening' event.
    const site = createServer(({ url = '' }, response) => {
      asked.push(url)
      response.writeHead(200, { 'content-type': 'image/png' }).end(png)
    }).listen(0, '127.0.0.1')
    onTestFinished(() => void site.close())
    await once(site, 'listening')
    const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}`
    const say = `![Sales](${address}/sales.png?secret=1)\n\nDone.`
    await openThread(await world.addThread({ title: 'Chart', prompt: scripted('Draw it', { say }) }))
    await page.getByText('Done.').last().waitFor()
    // The answer is complete, yet nothing has been requested. The address carries a query, which
    // would have reached the site without the user's consent.
    expect(asked).toEqual([])
    // The first press asks for the image. As its address is in the local network, a dialog then
    // asks for confirmation.
    await press(page.getByRole('button', { name: /^Show image from 127/ }))
    await press(page.getByRole('alertdialog').getByRole('button', { name: 'Load' }))
    const image = page.getByRole('img', { name: 'Sales' })
    await expect
      .poll(() => image.evaluate((shown: HTMLImageElement) => shown.naturalWidth))
      .toBeGreaterThan(0)
    // The picture was fetched exactly once, with its query unchanged.
    expect(asked).toEqual(['/sales.png?secret=1'])
    // The content policy of the page must block images from other sites.
    const isRefused = await page.evaluate(
      (src) =>
        new Promise((resolve) => {
          // Listens before the image gets its address, so the report can't be missed. It compares
          // the blocked address, because a report about something else doesn't count as a refusal.
          addEventListener('securitypolicyviolation', ({ blockedURI }) => resolve(blockedURI === src))
          Object.assign(new Image(), { src })
        }),
      `${address}/by-itself.png`,
    )
    // The site must still have had a single request, so the second image was stopped before it
    // left the browser.
    expect([isRefused, asked.length]).toEqual([true, 1])
  },
)

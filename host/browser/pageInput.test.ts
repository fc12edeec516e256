import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { openLivePage } from './livePage.ts'
import { startPageBrowser } from './pageBrowser.ts'
import { sendPageInput } from './pageInput.ts'

const PAGE = `<title>Bakery</title><body style="margin: 0; font: 20px monospace"><p style="margin: 0; height: 50px">Rye bread</p>
  <div draggable="true" style="height: 50px" ondragstart="event.dataTransfer.setData('text', 'loaf')">Loaf</div>
  <div style="height: 50px" ondragover="event.preventDefault()"
    ondrop="document.title = event.dataTransfer.getData('text')">Basket</div>
  <button style="height: 50px" onclick="document.title = 'paid'">Pay</button>`

it('selects a text, and drags a thing to another, as a hand does', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'quorvane-input-'))
  const ignore = () => {}
  const browser = await startPageBrowser(folder, { onPopup: ignore, onPageClosed: ignore, onEnded: ignore })
  onTestFinished(async () => {
    await browser.close()
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  })
  let title = ''
  const page = openLivePage(await browser.newPage(), {
    onStatus: (change) => (title = change.title ?? title),
    onArrived: ignore,
    onCursor: ignore,
    onQuestion: ignore,
    onStuck: ignore,
  })
  await page.run()
  await page.navigate(`data:text/html,${encodeURIComponent(PAGE)}`)

  await expect.poll(() => title).toBe('Bakery')

  const mouse = (action: 'pressed' | 'moved' | 'released', x: number, y: number) =>
    sendPageInput(page, {
      kind: 'mouse',
      action,
      x,
      y,
      button: 'left',
      buttons: action === 'released' ? 0 : 1,
      clicks: action === 'moved' ? 0 : 1,
      modifiers: 0,
    })
  // Before its first picture a page hears of no mouse.
  await expect
    .poll(async () => {
      await mouse('pressed', 1, 10)
      await mouse('moved', 37, 10)
      await mouse('released', 37, 10)
      return page.call('() => getSelection().toString()')
    })
    .toBe('Rye')

  await mouse('pressed', 10, 60)
  for (const y of [70, 90, 110, 120]) await mouse('moved', 10, y)
  await mouse('released', 10, 120)
  await expect.poll(() => title).toBe('loaf')

  // Quicker than the page can say that it drags. The mouse must not be lost to it.
  await Promise.all([mouse('pressed', 10, 60), mouse('moved', 10, 90), mouse('released', 10, 90)])
  await expect
    .poll(async () => {
      await mouse('pressed', 10, 170)
      await mouse('released', 10, 170)
      return title
    })
    .toBe('paid')
})

import { readdirSync, statSync } from 'node:fs'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setInterval } from 'node:timers/promises'
import { expect, onTestFinished } from 'vitest'
import { journey } from './harness/journey.ts'
import { openBrowser } from './steps/browser.ts'

const SIZE = 6_000_000

/**
 * Sends the file slowly, so that a test can pause the download before it ends. Once `mayEnd` returns true,
 * sends the rest quickly.
 */
async function sendSlowly(response: ServerResponse, mayEnd: () => boolean) {
  response.writeHead(200, {
    'content-type': 'application/octet-stream',
    'content-disposition': 'attachment; filename="flour prices.bin"',
    'content-length': SIZE,
  })
  let sent = 0
  for await (const _ of setInterval(100)) {
    if (sent >= SIZE || response.destroyed) return response.end()
    if (response.writableNeedDrain) continue
    const size = mayEnd() ? 500_000 : 5000
    const next = Math.min(size, SIZE - sent)
    sent += next
    response.write(Buffer.alloc(next))
  }
}

journey(
  'pauses and resumes a download, and asks before a page saves files that nobody clicked',
  { on: ['desktop'] },
  async (app) => {
    const { page, press, world } = app
    let isResumed = false
    const site = createServer(({ url }, response) => {
      if (url === '/shop')
        response.end('<title>Shop</title><iframe src="/rye"></iframe><iframe src="/spelt"></iframe>')
      else void sendSlowly(response, () => isResumed)
    })
    site.listen(0, '127.0.0.1')
    onTestFinished(() => void site.close())
    const visit = async (path: string) => {
      const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}${path}`
      await page.getByRole('combobox', { name: 'Address' }).fill(address)
      await page.keyboard.press('Enter')
    }
    await openBrowser(app)
    await visit('/')
    await press(page.getByRole('button', { name: 'Browser menu' }))
    await press(page.getByRole('menuitem', { name: 'Downloads', exact: true }))
    await press(page.getByRole('button', { name: 'Pause' }))
    await page.getByText('Paused').waitFor()
    isResumed = true
    await page.waitForTimeout(2000)
    await page.getByText('Paused').waitFor()
    await press(page.getByRole('button', { name: 'Resume' }))
    await page.getByRole('button', { name: 'Show in folder' }).waitFor()
    await page.getByText('Saved flour prices.bin.').waitFor()
    expect(statSync(`${world.home}/Downloads/flour prices.bin`).size).toBe(SIZE)

    // This page starts two downloads. The key press that opened the page must permit only one of them.
    await visit('/shop')
    await expect.poll(() => readdirSync(`${world.home}/Downloads`).length).toBe(2)
    const question = page.getByRole('alertdialog').filter({ hasText: 'A page wants to save a file' })
    await press(question.getByRole('button', { name: 'Downloads' }))
    await press(page.getByRole('button', { name: 'Resume' }))
    await expect.poll(() => readdirSync(`${world.home}/Downloads`).length).toBe(3)
  },
)

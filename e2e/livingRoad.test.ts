import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Browser, chromium, type Page } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { type Quorvane, startQuorvane } from './startQuorvane.ts'

let folder: string
let quorvane: Quorvane
let browser: Browser
let page: Page
const pageErrors: string[] = []

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'quorvane-road-'))
  await mkdir(join(folder, 'bakery'))
  await writeFile(join(folder, 'bakery', 'README.md'), '# Bakery\n')
  quorvane = await startQuorvane(join(folder, 'data'))
  browser = await chromium.launch({ executablePath: process.env.CHROMIUM_PATH })
  page = await browser.newPage({ viewport: { width: 1280, height: 800 } })
  page.on('pageerror', (error) => pageErrors.push(error.message))
})

afterAll(async () => {
  await browser?.close()
  await quorvane?.stop()
  await rm(folder, { recursive: true, force: true })
})

it('takes a message from a fresh start to an agent and back, and keeps it', async () => {
  await page.goto(quorvane.pairingLink)
  await page.getByLabel('Folder on the host').fill(join(folder, 'bakery'))
  await page.getByRole('button', { name: 'Add', exact: true }).click()

  await page.getByRole('button', { name: 'New thread in bakery' }).click()
  const composer = page.getByLabel('Ask the agent to do something')
  const script = [
    { say: 'First the flour.' },
    { run: 'echo and then $((40 + 2)) eggs' },
    { say: 'Done baking.' },
  ]
  await composer.fill(`Bake a cake\nscript ${JSON.stringify(script)}`)
  await composer.press('Enter')

  const conversation = page.getByRole('log')
  // The script stands in the user's message too, so the agent's words are looked up whole.
  const said = (text: string) => conversation.getByText(text, { exact: true })
  await said('First the flour.').waitFor()
  expect(await said('Done baking.').count()).toBe(0)
  await page.getByRole('button', { name: 'Allow' }).click()
  await said('and then 42 eggs').waitFor()
  await said('Done baking.').waitFor()
  await page.getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' })

  const before = await conversation.innerText()
  await page.reload()
  await said('Done baking.').waitFor()
  expect(await conversation.innerText()).toBe(before)

  await composer.fill('Thank you')
  await composer.press('Enter')
  await said('Thank you').waitFor()
  await page.getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' })
  expect(pageErrors).toEqual([])
})

import { expect } from 'vitest'
import { journey } from './harness/journey.ts'
import { scripted } from './world/world.ts'

journey(
  "a browser extension's side panel can chat with the host that the extension names",
  { on: ['browser'] },
  async ({ page, pairingLink, world, press }) => {
    // The side panel belongs to a browser extension, which has its own storage. So use a separate context.
    const context = await page
      .context()
      .browser()!
      .newContext({
        viewport: { width: 380, height: 720 },
        serviceWorkers: 'block',
      })
    const panel = await context.newPage()
    const requests: string[] = []
    panel.on('request', (request) => requests.push(new URL(request.url()).origin))
    const { origin } = new URL(page.url())
    const record = { endpoint: `${origin}/`, pairingUrl: await pairingLink() }
    // Answer the side panel as the browser extension that opens it would. That extension isn't part of the
    // product.
    await panel.addInitScript((bootstrap) => {
      const connection = { version: 1, session: 'c'.repeat(64), endpoint: bootstrap.endpoint }
      let isTaken = true
      const sendMessage = async ({ cmd, takeOver }: { cmd: string; takeOver?: boolean }) => {
        if (cmd === 'getChatConnection') return connection
        if (takeOver) isTaken = false
        return isTaken ? { issue: 'inUseElsewhere' } : bootstrap
      }
      Object.assign(window, { chrome: { runtime: { sendMessage } } })
    }, record)
    let letMarkdownLoad = () => {}
    const mayLoad = new Promise<void>((resolve) => (letMarkdownLoad = resolve))
    await panel.route(/ItemMarkdownInner/, (route) => mayLoad.then(() => route.continue()))
    await panel.goto(`${origin}/?surface=chat-sidebar`)
    await press(panel.getByRole('button', { name: 'Use here' }))
    await press(panel.getByRole('button', { name: /^Chats: New chat/ }))
    await panel.getByLabel('Search chats').fill('shop')
    await panel.keyboard.press('Enter')
    await panel.getByText('That was the tour.').waitFor()
    // Reading the thread in the side panel must mark it as read, so that other devices show no notification.
    await expect.poll(async () => (await world.readThread(world.threads.finished)).status).toBe('idle')
    // The side panel must not show these buttons, because it lacks the screens that they open.
    const leadsElsewhere = panel.getByRole('button', { name: /^(Fork from here|Review changes|README\.md)/ })
    // Check this before and after the Markdown code has loaded. Before, messages are shown as plain text.
    expect(await leadsElsewhere.allInnerTexts()).toEqual([])
    letMarkdownLoad()
    await panel.locator('code', { hasText: 'edit notes.md' }).waitFor()
    expect(await leadsElsewhere.allInnerTexts()).toEqual([])
    await press(panel.getByRole('button', { name: 'New chat', exact: true }))
    await panel.getByRole('heading', { name: 'Quorvane' }).waitFor()
    // The side panel must not offer to switch projects, because the text would move to the other project's
    // draft, which the side panel never shows.
    expect(await panel.getByRole('button', { name: /^Switch project/ }).count()).toBe(0)
    const prompt = scripted('Hello from the side', {
      delegate: 'Look around',
      steps: [{ say: 'All quiet.' }],
    })
    await panel.getByRole('textbox', { name: 'Message', exact: true }).fill(prompt)
    await panel.keyboard.press('Enter')
    await expect
      .poll(async () => JSON.stringify(await world.client.get('/api/snapshot')))
      .toContain('Hello from the side')
    await press(panel.getByRole('button', { name: /^Open sub-agent/ }))
    await panel.getByText('All quiet.', { exact: true }).waitFor()
    expect([...new Set(requests)]).toEqual([origin])
    await panel.screenshot({ path: 'test-results/chat-sidebar.png' })
    await context.close()
  },
)

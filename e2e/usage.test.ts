import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, expect } from 'vitest'
import {
  ALLOWED_ANALYTICS_EVENTS,
  ALLOWED_ANALYTICS_PROPERTIES,
} from '../renderer/frame/telemetry/sanitizeAnalytics.ts'
import { DEFAULT_SHARED_SETTINGS } from '../renderer/contracts/settings/sharedSettings.ts'
import { journey } from './harness/journey.ts'
import { switchOf } from './steps/extensions.ts'
import { goToSetting } from './steps/settings.ts'
import { installPracticeAgentAs } from './world/standInAgent.ts'
import { scripted, type World } from './world/world.ts'

/** Adds a thread with a turn of 3,000 tokens, for which the agent reports this cost. */
const paid = (world: World, cost: number) =>
  world.addThread({
    title: `For ${cost} dollars`,
    agentKind: 'claude',
    prompt: scripted('Work', { cost }, { stop: 'end_turn', usage: tokens }),
  })
const tokens = { inputTokens: 2400, outputTokens: 600, totalTokens: 3000 }

journey(
  "shows an agent's usage, and updates it after the next turn",
  {
    on: ['browser', 'desktop'],
    settings: { usage: { ...DEFAULT_SHARED_SETTINGS.usage, showEstimatedCost: true } },
    prepare: (place) => installPracticeAgentAs(place, 'claude-agent-acp'),
    seed: (world) => paid(world, 2),
  },
  async (app) => {
    const { page, press, world } = app
    const panel = page.getByRole('region', { name: 'Usage', exact: true }).last()
    await press(page.getByRole('button', { name: 'Usage of Claude', exact: true }))
    await panel.getByText('About $2.00 · 3.0K tokens · 30d').waitFor()
    await paid(world, 0.5)
    await panel.getByText('About $2.50 · 6.0K tokens · 30d').waitFor()

    await press(panel.getByRole('button', { name: 'Collapse Claude' }).first())
    await app.reload()
    await press(page.getByRole('button', { name: 'Usage of Claude', exact: true }))
    await panel.getByRole('button', { name: 'Show Claude' }).first().waitFor()

    await press(page.getByRole('button', { name: 'Usage settings' }))
    await press(switchOf(app, 'Read the usage of Claude'))
    await press(page.getByRole('button', { name: 'Back to app' }))
    await page.getByRole('button', { name: 'Usage of Claude', exact: true }).waitFor({ state: 'hidden' })
  },
)

/** The events that windows have sent to the fake analytics service below. */
const received: { event: string; timestamp: string; properties: Record<string, unknown> }[] = []
const collector = createServer((request, response) => {
  let body = ''
  request.on('data', (part) => (body += part))
  request.on('end', () => {
    if (body) received.push(...(JSON.parse(body) as { batch: typeof received }).batch)
    response.writeHead(200, {
      'access-control-allow-origin': '*',
      'access-control-allow-headers': 'content-type',
    })
    response.end('{}')
  })
})
await new Promise<void>((resolve) => collector.listen(0, '127.0.0.1', resolve))
afterAll(() => void collector.close())

journey(
  "sends usage data only with the user's consent, and never the text of messages",
  {
    on: ['desktop'],
    env: {
      QUORVANE_ANALYTICS_URL: `http://127.0.0.1:${(collector.address() as AddressInfo).port}`,
      QUORVANE_ANALYTICS_KEY: 'a-key',
    },
  },
  async (app) => {
    const { page, press, world } = app
    const consent = switchOf(app, 'Usage data')
    async function useTheApp(prompt: string) {
      const thread = world.threads.starred
      const before = await world.readThread(thread)
      await app.openThread(thread)
      await app.send(prompt)
      // Until the turn has ended, the next message would only steer the agent, and not begin a turn of its
      // own.
      await world.waitForThread(thread, ({ lastTurnEndedAt }) => lastTurnEndedAt !== before.lastTurnEndedAt)
    }
    received.length = 0
    await useTheApp('Look at /home/ann/first.txt')
    // Reload, because a page sends its remaining events when it closes.
    await app.reload()
    await goToSetting(app, 'Usage data', 'privacy.productAnalytics')
    expect(received).toEqual([])

    const allowedAt = new Date().toISOString()
    await press(consent)
    await press(page.getByRole('button', { name: 'Back to app' }))
    await useTheApp('Look at /home/ann/second.txt')
    await expect.poll(() => received.map(({ event }) => event)).toContain('thread.input_submitted')
    expect(received.filter(({ event }) => !ALLOWED_ANALYTICS_EVENTS.has(event))).toEqual([])
    expect(received.filter(({ timestamp }) => timestamp < allowedAt)).toEqual([])
    const names = new Set(received.flatMap(({ properties }) => Object.keys(properties)))
    expect([...names].filter((name) => !ALLOWED_ANALYTICS_PROPERTIES.has(name))).toEqual([])
    expect(JSON.stringify(received)).not.toMatch(/first|second|\/|bakery|Explain/)

    await goToSetting(app, 'Usage data', 'privacy.productAnalytics')
    await press(consent)
    await expect.poll(() => consent.getByRole('switch').isChecked()).toBe(false)
    const count = received.length
    await press(page.getByRole('button', { name: 'Back to app' }))
    await useTheApp('Look at /home/ann/third.txt')
    await app.reload()
    expect(received).toHaveLength(count)
  },
)

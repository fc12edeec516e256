/*
 * Drives the profile screen through three journeys: its totals and a rename, the copied picture,
 * and the cost charts. Each gets its world from `workedFor` before the app starts. The first also
 * seeds two priced turns in one thread, so its expected figures can be worked out by hand. The
 * last takes the host away for a moment, to see how the charts recover.
 */
import { expect } from 'vitest'
import { journey } from './harness/journey.ts'
import { openProfile, showCosts, workedFor } from './steps/profile.ts'
import { scripted } from './world/world.ts'

journey(
  'the profile adds up the tokens and costs of all agents, and saves a new name',
  {
    on: ['browser', 'phone', 'desktop'],
    prepare: workedFor(0),
    async seed(world) {
      // Puts the cost in one part of the script and the token usage in the last. The total is
      // always the input plus 500, so 1000 gives 1500.
      const turn = (text: string, inputTokens: number, cost: number) =>
        scripted(
          text,
          { cost },
          { stop: 'end_turn', usage: { inputTokens, outputTokens: 500, totalTokens: inputTokens + 500 } },
        )
      const thread = await world.addThread({ title: 'Bread', prompt: turn('Bake bread', 1000, 0.5) })
      // The cost is a running total of the session: 1.25 includes the 0.5 of the first turn.
      // Adding both up would wrongly give $1.75.
      await world.prompt(thread, turn('Bake more', 2000, 1.25))
    },
  },
  async (app) => {
    const { page, press, reload } = app
    await openProfile(app)
    const figures = page.getByRole('region', { name: 'All-time tokens' })
    // The tokens of both turns: 1000 + 500 + 2000 + 500.
    await figures.getByText('4K', { exact: true }).waitFor()
    // `innerText` throws if several elements match, so the region must have exactly one
    // definition.
    expect(await figures.getByRole('definition').innerText()).toBe('2')
    await press(page.getByRole('button', { name: 'Edit profile' }))
    await page.getByRole('textbox', { name: 'Name' }).fill('Ada Baker')
    // The handle is normalised when it is saved: `Ada_B 1` becomes `adab1`, without capitals,
    // underscore or space. This is checked after the reload.
    await page.getByRole('textbox', { name: 'Handle' }).fill('Ada_B 1')
    await press(page.getByRole('button', { name: 'Save' }))
    await page.getByRole('heading', { name: 'Ada Baker' }).waitFor()

    await press(page.getByRole('tab', { name: 'Costs' }))
    // The agent reports the total cost of its session, so the costs of its turns must not be added up.
    await page.getByRole('region', { name: 'Estimated cost' }).getByText('$1.25', { exact: true }).waitFor()
    await page.getByRole('region', { name: 'Billing cycles' }).getByText('Practice agent').waitFor()

    await reload()
    await openProfile(app)
    await page.getByText('@adab1').waitFor()
  },
)

journey('copies the profile as a picture', { on: ['desktop'], prepare: workedFor(100) }, async (app) => {
  const { page, press } = app
  await openProfile(app)
  await press(page.getByRole('button', { name: 'Share' }))
  await press(page.getByRole('dialog').getByRole('button', { name: 'Copy', exact: true }))
  await page.getByRole('button', { name: 'Copied' }).waitFor()
  // A blob can't be returned from the page, so the picture is decoded there and only its width and
  // type come back.
  const { width, type } = await page.evaluate(async () => {
    const [item] = await navigator.clipboard.read()
    const blob = await item!.getType('image/png')
    return { width: (await createImageBitmap(blob)).width, type: blob.type }
  })
  expect([type, width]).toEqual(['image/png', 600])
})

journey(
  'shows the costs of a single model and of different periods',
  { on: ['browser', 'phone'], prepare: workedFor(200), expectedErrors: [/ERR_/] },
  async (app) => {
    const { page, press } = app
    await showCosts(app)
    await press(page.getByRole('button', { name: 'opus' }))
    await page.getByRole('dialog').getByText('Cost per week').waitFor()
    await page.keyboard.press('Escape')
    await press(page.getByRole('tab', { name: 'Days', exact: true }))
    await press(page.getByRole('button', { name: /^Show all/ }))
    await press(page.getByRole('tab', { name: '7 days' }))
    await page.getByText('Cost per day').waitFor()

    // Figures that were requested while the host was away must load by themselves once it is back.
    await app.restartHost(async () => {
      await press(page.getByRole('tab', { name: '30 days' }))
      // Wait for the failure before the host returns. Otherwise, the request could succeed without
      // ever having been repeated.
      await page.getByText("The host can't be reached.").waitFor()
    })
    await page.getByText('Cost per day').waitFor()
  },
)

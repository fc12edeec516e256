import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { journey } from './harness/journey.ts'
import { pressAtRandom } from './harness/pressAtRandom.ts'

const SEED = Number(process.env.QUORVANE_SEED ?? 1)
const STEPS = Number(process.env.QUORVANE_STEPS ?? 120)

journey(
  'stands whatever is pressed, with its host and without',
  {
    on: ['desktop', 'browser', 'phone'],
    alwaysEverywhere: true,
    live: true,
    // Nothing gets installed from the net.
    prepare({ bin, home }) {
      // Install commands run in a login shell, whose system profile may set PATH anew.
      writeFileSync(join(home, '.profile'), `PATH='${bin}':$PATH\n`)
      for (const program of ['npm', 'curl'])
        writeFileSync(join(bin, program), '#!/bin/sh\nexit 1\n', { mode: 0o755 })
    },
    // The host may refuse what makes no sense, and is away for a while.
    expectedErrors: [/Failed to load resource|WebSocket connection/],
  },
  async (app) => {
    const { page } = app
    page.on('filechooser', () => undefined)
    page.on('popup', (popup) => void popup.close())
    const user = pressAtRandom(app, SEED)
    const round = () => user.take(STEPS / 3)
    try {
      await app.openThread(app.world.threads.finished)
      await round()
      // The desktop's host lives and dies with its windows.
      await (app.setting === 'desktop' ? round() : app.restartHost(round))
      await round()
    } catch (error) {
      throw new Error(`${String(error)}\nThe last steps: ${user.taken.slice(-15).join('; ')}`, {
        cause: error,
      })
    } finally {
      if (process.env.QUORVANE_SEED) console.log(user.taken.join('; '))
    }
  },
)

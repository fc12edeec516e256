import { expect } from 'vitest'
import { journey } from './harness/journey.ts'
import { fateOf, heardWord, KILL_PROJECTS, newWord, prepareProjects } from './steps/killAtSend.ts'

/* `npm run bench -- kills` does this a thousand times, at random moments. */

journey(
  'starts a thread in a worktree although the window goes at once, and offers to send what a killed host left',
  { on: ['browser', 'phone'], expectedErrors: [/Failed to load resource|WebSocket connection/] },
  async (app) => {
    const { page, press } = app
    await prepareProjects(app)
    await app.reload()
    const send = async () => {
      const word = newWord()
      await app.openDraft(KILL_PROJECTS.worktree)
      const begun = page.waitForResponse(
        (response) => response.ok() && !!response.request().postData()?.includes(word),
      )
      await app.send(heardWord(word))
      await begun
      return word
    }

    const left = await send()
    await app.reload()
    expect(await fateOf(app, left)).toBe('arrived')

    const killed = await send()
    await app.restartHost(undefined, 'SIGKILL')
    const message = page.locator('[data-user-message]', { hasText: killed })
    await message.getByText('Not sent').waitFor()
    await press(message.getByRole('button', { name: 'Send again' }))
    await message.getByText('Not sent').waitFor({ state: 'detached' })
    expect(await fateOf(app, killed)).toBe('arrived')
  },
)

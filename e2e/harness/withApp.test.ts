/*
 * Tests the harness itself. The first test calls `withApp` directly, because it needs the failure
 * as a value to read its message. The second goes through `journey` and looks at the world that a
 * test receives.
 */
import { expect, it } from 'vitest'
import { journey } from './journey.ts'
import { withApp } from './withApp.ts'

it('fails a test that caused a console error, a page error or a crash screen, even after a reload', async () => {
  const run = withApp('browser', { expectedErrors: [/provoked/] }, async ({ page, reload }) => {
    await page.evaluate(`console.error('provoked'); console.error('unforeseen')`)
    // Throws from a timer, so that the error is uncaught in the page instead of rejecting this
    // `evaluate`.
    await page.evaluate(`void setTimeout(() => { throw new Error('thrown') })`)
    await page.getByText('thrown', { exact: true }).waitFor()
    await page.evaluate(`document.body.append(document.createElement('main'))
      document.body.lastElementChild.dataset.rendererCrashScreen = ''
      document.body.lastElementChild.textContent = 'Broken'`)
    await page.locator('[data-renderer-crash-screen]').waitFor()
    // Removes the appended element, so the crash screen can only be in the message if it was
    // reported before.
    await reload()
  })
  // If `run` didn't fail, this would destructure undefined and throw, so the test would fail, too.
  const { message } = (await run.catch((error: unknown) => error)) as Error
  for (const told of [/Console error: unforeseen/, /Page error: .*thrown/, /Crash screen/]) {
    expect(message).toMatch(told)
  }
  expect(message).not.toMatch(/Console error: provoked/)
})

journey('gives each test its own projects, and threads in every state', { live: true }, async ({ world }) => {
  const threads = await Promise.all(Object.values(world.threads).map((thread) => world.readThread(thread)))
  expect(new Set(threads.map(({ status }) => status))).toEqual(
    new Set(['inactive', 'idle', 'finished', 'working', 'needs_approval', 'needs_reply', 'error']),
  )
  const { worktreePath } = await world.readThread(world.threads.inWorktree)
  expect(worktreePath).toContain(world.home)
  expect(world.projects.bakery.git('worktree', 'list')).toContain(worktreePath)
  expect(world.projects.bakery.git('remote', 'get-url', 'origin')).toContain(world.folder)
})

/*
 * Fills the host's database with finished runs, then opens the schedules page with one run still
 * active and loads its results page by page. Only after that does it count the page's requests,
 * for one minute.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { join } from 'node:path'
import { withApp } from '../e2e/harness/withApp.ts'
import { addSchedule, openSchedules } from '../e2e/steps/schedules.ts'
import { scripted } from '../e2e/world/world.ts'
import { createScheduleStore } from '../host/schedules/scheduleStore.ts'
import { openStore } from '../host/store/openStore.ts'

/* Measures what an open schedules page requests in a minute, with one active run and ten pages of results. */

const PAGES = 10

function fillInbox({ dataDir }: { dataDir: string }): void {
  const store = openStore(join(dataDir, 'quorvane.sqlite'))
  const records = createScheduleStore(store)
  const result = { unread: true, archivedAt: null, changedFiles: [], summary: 'Nothing is amiss.' }
  // A single transaction saves SQLite from committing 10,000 times.
  store.transaction(() => {
    for (let iteration = 1; iteration <= 10_000; iteration += 1) {
      // Places the runs one minute apart, going back in time: run 1 is the newest, and run 10,000
      // is almost seven days old.
      const startedAt = new Date(Date.now() - iteration * 60_000).toISOString()
      records.saveRun({
        id: `run-${iteration}`,
        scheduleId: 'gone',
        status: 'succeeded',
        startedAt,
        attempt: 1,
        iteration,
        result,
      })
    }
  })
  store.close()
}

await withApp('browser', { prepare: fillInbox }, async (app) => {
  const { page, press, world } = app
  // The run waits for ten minutes, so it is still active when the counting ends.
  await addSchedule(world, { prompt: scripted('Wait', { wait: 600_000 }) }, { runs: true })
  await openSchedules(app)
  await page.getByText('Running now').waitFor()
  await press(page.getByRole('tab', { name: /^Results/ }))
  // Starts at 2, because the tab already shows the first page. For page 2, this waits for the row
  // with index 99, the hundredth.
  for (let pages = 2; pages <= PAGES; pages += 1) {
    await press(page.getByText('Load more'))
    await page
      .locator('[aria-label=Results] > *')
      .nth(pages * 50 - 1)
      .waitFor()
  }
  let requests = 0
  page.on('request', () => (requests += 1))
  await wait(60_000)
  console.log(
    `schedules, one live run, ${PAGES} pages of results: ${requests} requests a minute (target under 60)`,
  )
})

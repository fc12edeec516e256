/*
 * Shows the list of schedules, the editor for a new one and the results of past runs. The list and
 * the results share `seed`, so both show the same four schedules, while the editor needs none.
 */
import { normalizeScheduleAutomation } from '../../renderer/contracts/records/automation/schedule.ts'
import type { TourStops } from '../harness/walkStop.ts'
import { addSchedule, choose, openNewSchedule, openSchedules } from '../steps/schedules.ts'
import { scripted, type World } from '../world/world.ts'

/**
 * Three schedules run and one is disabled. They differ in outcome: one has a plain run, one fails
 * and one is kept busy by a wait, so that the list holds a variety of states.
 */
async function seed(world: World): Promise<void> {
  const runs = { runs: true }
  const weekly = { kind: 'weekly' as const, days: [1, 4], time: '06:30', timeZone: 'Europe/Berlin' }
  const failing = scripted('Update', { fail: 'The registry did not answer.' })
  // The delay of 3600 seconds is an hour, so after the first failure the retry is still ahead when
  // `results` looks for 'Retry pending'.
  const retryPolicy = { kind: 'fixed', maxAttempts: 3, delaySeconds: 3600 }
  await addSchedule(world, { name: 'Check the oven logs', recurrence: weekly }, runs)
  await addSchedule(
    world,
    {
      name: 'Update dependencies',
      prompt: failing,
      automation: normalizeScheduleAutomation({ retryPolicy }),
    },
    runs,
  )
  await addSchedule(world, { name: 'Triage new issues', prompt: scripted('Triage', { wait: 600_000 }) }, runs)
  await addSchedule(world, { name: 'Tidy old branches', enabled: false })
}

export const stops: TourStops = {
  list: {
    seed,
    async reach(app) {
      await openSchedules(app)
      await app.page.getByText('The registry did not answer.').waitFor()
    },
  },
  editor: {
    async reach(app) {
      await openSchedules(app)
      const editor = await openNewSchedule(app)
      await choose(app, 'Repeat', 'On chosen days')
      // The days can be chosen only for this kind of repetition, so their group shows that the
      // choice has been taken over.
      await editor.getByRole('group', { name: 'Days' }).waitFor()
    },
  },
  results: {
    seed,
    async reach(app) {
      const { page, press } = app
      await openSchedules(app)
      await press(page.getByRole('tab', { name: /^Results/ }))
      await press(page.getByRole('tab', { name: 'All' }))
      await page.getByText('Nothing is amiss.').waitFor()
      await page.getByText('Retry pending').waitFor()
    },
  },
}

/*
 * Steps for scheduled tasks. Schedules are created, run and read through the host's API, which is
 * quicker than filling in the editor, while the other steps open the list and the editor in the
 * page and choose options there. Phones take other paths, with a menu and dialogs instead of list
 * boxes.
 */
import type { Locator } from 'playwright-core'
import { PRACTICE_AGENT_KIND } from '../../host/agents/practiceAgent.ts'
import {
  normalizeScheduleAutomation,
  type Schedule,
  type ScheduleTask,
} from '../../renderer/contracts/records/automation/schedule.ts'
import type { App } from '../harness/withApp.ts'
import { scripted, type World } from '../world/world.ts'

const COMMAND = '/api/schedules/command'

export const readSchedules = async ({ client }: World) =>
  (await client.get<{ schedules: Schedule[] }>('/api/schedules')).schedules

export async function addSchedule(
  { client }: World,
  fields: Partial<ScheduleTask>,
  { runs = false } = {},
): Promise<string> {
  // A complete task that runs every two days. The given fields come last and replace whole values,
  // so a partial `config` would lose the model.
  const task: ScheduleTask = {
    name: 'Check',
    prompt: scripted('Check', { say: 'Nothing is amiss.' }),
    agentKind: PRACTICE_AGENT_KIND,
    projectId: null,
    config: { model: 'quick' },
    recurrence: { kind: 'interval', every: 2, unit: 'days' },
    automation: normalizeScheduleAutomation(undefined),
    enabled: true,
    ...fields,
  }
  const { id } = (await client.post<{ schedule: Schedule }>(COMMAND, { kind: 'create', task })).schedule
  // Runs it at once, as the first regular run would be days away.
  if (runs) await client.post(COMMAND, { kind: 'run', id })
  return id
}

export async function openSchedules({ page, press, windowKind }: App): Promise<void> {
  if (windowKind === 'phone') await press(page.getByRole('button', { name: 'More', exact: true }))
  await press(page.getByRole('button', { name: 'Schedules', exact: true }))
  await page.getByRole('tab', { name: /^Results/ }).waitFor()
}

export async function openNewSchedule({ page, press, windowKind }: App): Promise<Locator> {
  const button = page.getByRole('button', { name: 'New schedule' })
  await press(button)
  if (windowKind === 'phone') await press(page.getByText('Create manually'))
  // The text "Prompt" tells the editor from another dialog with the same name.
  return page.getByRole('dialog', { name: 'New schedule' }).filter({ hasText: 'Prompt' })
}

/** Chooses an option in one of the schedule editor's select boxes. */
export async function choose(
  { page, press, windowKind }: App,
  field: string,
  option: string | RegExp,
): Promise<void> {
  const isSheet = windowKind === 'phone'
  const list = isSheet ? page.getByRole('dialog', { name: field, exact: true }) : page.getByRole('listbox')
  // The field's name comes first on a phone and last elsewhere. For a field "Repeat", this matches
  // "Repeat Daily" on a phone, and "Daily Repeat" in other windows.
  await press(page.getByRole('button', { name: new RegExp(isSheet ? `^${field} ` : ` ${field}$`) }))
  await press(list.getByRole(isSheet ? 'button' : 'option', { name: option, exact: true }))
  await list.waitFor({ state: 'hidden' })
}

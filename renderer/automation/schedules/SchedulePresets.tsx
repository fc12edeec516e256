/*
 * Turns a fixed list of suggestions into buttons that each create a weekly schedule with one
 * press. A pressed preset is translated, completed with the agent by presetScheduleDraft,
 * converted by draftToSchedulePayload and handed to onCreate. The component doesn't record what
 * was created: a suggestion disappears once the parent passes a list of schedules that contains
 * its name. Without an agent, the suggestions stay visible but can't be pressed.
 */
import { useState } from 'react'
import type { AgentStatus } from '../../contracts/records/agents/agentStatus.ts'
import type { Schedule, ScheduleTask } from '../../contracts/records/automation/schedule.ts'
import { msg, t } from '../../frame/text/t.ts'
import { draftToSchedulePayload, presetScheduleDraft, repeatModeOfDays } from './scheduleDraft.ts'
import { formatWeekly } from './scheduleLabels.ts'

/**
 * The title also becomes the name of the created schedule, by which the preset is later recognized
 * as used. Rewording a title therefore offers the preset again beside schedules created under the
 * old one.
 */
const PRESETS = [
  {
    id: 'daily-brief',
    title: msg('Daily brief'),
    description: msg('Start the day with what changed and what needs your attention.'),
    prompt: msg(
      'Write a short brief for today: what changed in my projects since the last working day, what is unfinished, and what needs my attention first. Change nothing.',
    ),
    days: [1, 2, 3, 4, 5],
    time: '08:00',
  },
  {
    id: 'weekly-review',
    title: msg('Weekly review'),
    description: msg('Look back at the week and ahead to the next.'),
    prompt: msg(
      'Review this week in my projects: what was finished, what is still open, and what should come first next week. Change nothing.',
    ),
    days: [5],
    time: '16:00',
  },
  {
    id: 'keep-on-track',
    title: msg('Keep on track'),
    description: msg('Find stalled work, and suggest a next step.'),
    prompt: msg(
      'Look for work in my projects that has stalled, such as uncommitted changes and branches that were never pushed. Suggest one next step for each. Change nothing.',
    ),
    days: [0, 1, 2, 3, 4, 5, 6],
    time: '13:00',
  },
]

type Props = {
  schedules: readonly Schedule[]
  agent: AgentStatus | undefined
  onCreate: (task: ScheduleTask) => Promise<unknown>
}

/** Offers ready-made schedules. Each is hidden while a schedule has the same name. */
export function SchedulePresets({ schedules, agent, onCreate }: Props) {
  // Shared by all the buttons, so that pressing another preset can't start a second creation while
  // one is under way.
  const [isBusy, setBusy] = useState(false)
  // The match is exact and uses the title in the current language, so renaming a schedule brings
  // its preset back.
  const offered = PRESETS.filter(({ title }) => !schedules.some(({ name }) => name === t(title)))

  async function create({ title, prompt, days, time }: (typeof PRESETS)[number]): Promise<void> {
    // The repeat mode is derived from the days, so that the two can't disagree.
    const fields = { name: t(title), prompt: t(prompt), repeatMode: repeatModeOfDays(days), days, time }
    setBusy(true)
    // The buttons stay disabled until this resolves. onCreate should therefore resolve after a
    // failure too, as the commands of createScheduleCommands do.
    await onCreate(draftToSchedulePayload(presetScheduleDraft(agent, fields)))
    setBusy(false)
  }

  // Also drops the heading, which would otherwise stand above an empty grid.
  if (offered.length === 0) return null
  return (
    <section className="@container flex flex-col gap-2 pt-2">
      <h2 className="text-xs font-medium text-muted">{t('Suggestions')}</h2>
      <div className="grid gap-2 @lg:grid-cols-3">
        {offered.map((preset) => (
          <button
            key={preset.id}
            type="button"
            disabled={isBusy || !agent}
            className="flex flex-col gap-1 rounded-md border border-border p-3 text-start outline-focus transition-colors focus-visible:outline-2 enabled:hover:bg-default-soft disabled:opacity-45"
            onClick={() => void create(preset)}
          >
            <span className="text-sm font-medium">{t(preset.title)}</span>
            <span className="flex-1 text-xs text-muted">{t(preset.description)}</span>
            <span className="pt-1 text-xs">{formatWeekly(preset.days, preset.time)}</span>
          </button>
        ))}
      </div>
    </section>
  )
}

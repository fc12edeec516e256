/*
 * Defines a crew of two roles that runs on the practice agent, the thread configuration derived
 * from it, and a helper that picks an option in the page.
 */
import { PRACTICE_AGENT_KIND } from '../../host/agents/practiceAgent.ts'
import { crewBindingFromSavedCrew } from '../../renderer/contracts/records/agents/crewBinding.ts'
import type { Crew } from '../../renderer/contracts/records/threads/threadConfig.ts'
import type { App } from '../harness/withApp.ts'
import { picker } from './picker.ts'

/**
 * The lead uses this as it stands, and each role overrides one field: the scout runs `quick` at
 * low effort, the builder `steady` at medium.
 */
const quick = { agentKind: PRACTICE_AGENT_KIND, model: 'quick', effort: 'medium' }

export const BAKERS: Crew = {
  id: 'crew-bakers',
  name: 'Bakers',
  lead: quick,
  policy: 'crew-only',
  roles: [
    { id: 'scout', label: 'Scout', noEdits: true, selection: { ...quick, effort: 'low' } },
    { id: 'builder', label: 'Builder', parallel: 2, selection: { ...quick, model: 'steady' } },
  ],
}

/** The configuration of a thread for the crew `BAKERS`. */
export const withBakers = { model: 'quick', effort: 'medium', crew: crewBindingFromSavedCrew(BAKERS) }

/** Opens a picker and takes one of its options. */
export async function pick({ page, press }: App, control: string, option: RegExp): Promise<void> {
  await press(picker(page, control))
  const menu = page.getByRole('dialog', { name: control, exact: true })
  // Choices may be options or plain buttons. `first` settles on one if the pattern matches
  // several.
  await press(
    menu
      .getByRole('option', { name: option })
      .or(menu.getByRole('button', { name: option }))
      .first(),
  )
  await menu.waitFor({ state: 'detached' })
}

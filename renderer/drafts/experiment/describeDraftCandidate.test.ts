/*
 * Checks the agent count and the row texts for a candidate with a crew and one without.
 */
import { expect, it } from 'vitest'
import { countAgents, describeDraftCandidate } from './describeDraftCandidate.ts'

const alone = {
  id: '1',
  agentKind: 'a',
  agentLabel: 'Agent',
  modelLabel: 'Large',
  config: { model: 'large' },
}
/**
 * Five roles, one of which runs three agents in parallel, make 7 members.
 */
const roles = ['a', 'b', 'c', 'd', 'e'].map((agentKind) => ({
  id: agentKind,
  label: agentKind,
  selection: { agentKind, model: 'small' },
  ...(agentKind === 'b' && { parallel: 3 }),
}))
const withCrew = {
  ...alone,
  config: {
    model: 'large',
    fast: true,
    crew: { version: 1 as const, name: ' Bakers ', policy: 'crew-only' as const, roles },
  },
}

// The total is 1 for the lone agent plus 1 + 7 for the other candidate. Kind `a` is both the main
// agent and a role but is listed once, and `e` is cut off as the fifth kind.
it('counts the members of a crew, and shows at most four of its agents', () => {
  expect(countAgents([alone, withCrew])).toBe(9)
  expect(describeDraftCandidate(alone, [])).toMatchObject({ primary: 'Large', secondary: 'Agent · Chat' })
  expect(describeDraftCandidate(withCrew, [])).toMatchObject({
    primary: 'Bakers',
    secondary: 'large + 7 · Fast · Chat',
    agentKinds: ['a', 'b', 'c', 'd'],
  })
})

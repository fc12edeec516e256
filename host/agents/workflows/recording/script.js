/**
 * A small workflow script with two phases: it pipes two parts to labelled review agents, then
 * awaits one verify agent and returns both results.
 */
export const meta = {
  name: 'review-change',
  description: 'Review the change',
  phases: [{ title: 'Review', detail: 'Each part' }, { title: 'Verify' }],
}
const PARTS = [
  { key: 'api', title: 'The API' },
  { key: 'ui', title: 'The screens' },
]
phase('Review')
const found = await pipeline(PARTS, (part) =>
  agent(`Review ${part.key}. cue-${part.key}`, { label: `review:${part.key}`, phase: 'Review' }),
)
phase('Verify')
const said = await agent('Verify. cue-verify', { label: 'verify' })
return { found, said }

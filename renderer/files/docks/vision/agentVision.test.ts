/*
 * Checks that the order of the patterns decides between similar tool names, with a fallback label.
 */
import { expect, it } from 'vitest'
import { visionActionLabel } from './visionActionLabel.ts'

// `press_button` lacks "key" and falls through to clicking; `Click` matches nothing because the
// patterns are lowercase and case-sensitive.
it.each([
  ['press', 'Pressing a key'],
  ['press_some_key', 'Pressing a key'],
  ['press_button', 'Clicking'],
  ['set_the_value', 'Typing'],
  ['go_back', 'Going to a page'],
  ['Click', 'Using the screen'],
])('shows a call of the tool %s as "%s"', (toolName, label) => {
  expect(JSON.stringify(visionActionLabel(toolName))).toContain(label)
})

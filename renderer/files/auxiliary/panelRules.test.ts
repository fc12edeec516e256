import { expect, it } from 'vitest'
import type { RightPanelTab } from '../../state/panels/panelState.ts'
import { effectiveTab, type PanelFacts } from './effectiveTab.ts'
import { partitionPanelTabs, type StripItem } from './partitionPanelTabs.ts'

it.each<[string, RightPanelTab, RightPanelTab[], Partial<PanelFacts>, RightPanelTab]>([
  ['a terminal while terminals are at the bottom', 'terminal', ['files'], {}, 'git'],
  ['a tab that is in the dock', 'files', ['files', 'notes'], { dockedTabs: ['files'] }, 'notes'],
  ['a closed tab', 'notes', ['files'], {}, 'notes'],
  [
    'a closed tab while the docks have content',
    'notes',
    ['docks', 'files'],
    { docksHaveContent: true },
    'docks',
  ],
  ['docks that contain only pictures', 'docks', ['docks'], {}, 'docks'],
  [
    'a sub-agent of another thread while docks contain only pictures',
    'subagent',
    ['docks', 'files'],
    {},
    'files',
  ],
])('when asked for %s, opens the panel tab $4', (_name, requested, open, facts, shown) => {
  const isOpen = Object.fromEntries(open.map((tab) => [tab, true])) as PanelFacts['isOpen']
  expect(
    effectiveTab(requested, {
      includeTerminal: false,
      dockedTabs: [],
      docksHaveContent: false,
      isOpen,
      ...facts,
    }),
  ).toBe(shown)
})

it.each([
  ['an unknown width', undefined, 'git files notes sideChat lock', false],
  ['128 px', 128, 'git files notes sideChat lock', false],
  ['127 px', 127, 'git files sideChat', true],
  ['127 px with large buttons', 127, 'git sideChat', true, 32],
  ['30 px', 30, 'sideChat', false],
])('shows the panel tabs that fit into %s: $2', (_name, width, visible, showTrigger, buttonPx?: number) => {
  const items: StripItem[] = ['git', 'files', 'notes', 'sideChat', 'lock']
  expect(partitionPanelTabs(items, width, buttonPx)).toMatchObject({
    visible: visible.split(' '),
    showTrigger,
  })
})

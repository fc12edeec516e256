import { type Message, msg } from '../../../frame/text/t.ts'

/**
 * Labels for the tools with which agents control a screen. Each agent names its tools differently, so the
 * first pattern that matches the name decides.
 */
const ACTIONS: readonly [RegExp, Message][] = [
  [/^perform$/, msg('Doing something')],
  [/launch/, msg('Starting an app')],
  [/drag/, msg('Dragging')],
  [/^press$|press.*key/, msg('Pressing a key')],
  [/click|press|invoke/, msg('Clicking')],
  [/type|fill|set.*value/, msg('Typing')],
  [/scroll/, msg('Scrolling')],
  [/navigate|open|new_tab|reload|back|forward/, msg('Going to a page')],
  [/screenshot/, msg('Taking a screenshot')],
]

export const visionActionLabel = (toolName: string): Message =>
  ACTIONS.find(([pattern]) => pattern.test(toolName))?.[1] ?? msg('Using the screen')

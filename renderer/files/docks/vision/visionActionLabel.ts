import { type Message, msg } from '../../../frame/text/t.ts'

/**
 * Maps the names of tools to labels. Agents choose these names freely, so the first matching rule applies.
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
  [/screenshot/, msg('Taking a picture')],
]

export const visionActionLabel = (toolName: string): Message =>
  ACTIONS.find(([pattern]) => pattern.test(toolName))?.[1] ?? msg('Using the screen')

import { createContext } from 'react'
import type { AppState } from '../../../state/app/types.ts'
import type { RuntimeItem } from '../../../state/conversation/items/types.ts'
import { assistantItemText } from '../../../state/conversation/projection/assistantText.ts'
import { editedPath } from '../../../state/conversation/projection/tools/editedPath.ts'
import { pathRefsIn } from '../../projectPathRef.ts'

type MessagePlace = { threadId: string; itemId: string }

/** The agent's message in which a component is rendered. */
export const MessagePlaceContext = createContext<MessagePlace | undefined>(undefined)

/**
 * Returns the full path that was last mentioned or edited for a file name, up to the end of the given
 * message. Agents often write a file's full path only once, and then use its name alone.
 */
export function pathNamedBefore(
  { runtimeItemIdsByThread, runtimeItemsByIdByThread }: AppState,
  { threadId, itemId }: MessagePlace,
  name: string,
  folder?: string,
): string | undefined {
  const ids = runtimeItemIdsByThread[threadId] ?? []
  for (let index = ids.lastIndexOf(itemId); index >= 0; index -= 1) {
    const item = runtimeItemsByIdByThread[threadId]?.[ids[index]!]
    const path =
      item && pathsIn(item, name, folder).findLast((each) => /[/\\]([^/\\]+)$/.exec(each)?.[1] === name)
    if (path) return path
  }
  return undefined
}

function pathsIn(item: RuntimeItem, name: string, folder: string | undefined): string[] {
  if (item.type !== 'assistant_message') return [editedPath(item.payload) ?? '']
  const text = assistantItemText(item)
  if (!text.includes(`/${name}`)) return []
  return Array.from(text.matchAll(pathRefsIn(folder)), ([, path = '']) => path.replace(/\.+$/, ''))
}

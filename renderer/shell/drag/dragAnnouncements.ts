import type { Draggable, Droppable } from '@dnd-kit/dom'
import { isSortable } from '@dnd-kit/dom/sortable'
import { t } from '../../frame/text/t.ts'
import { useAppStore } from '../../state/app/store.ts'

type Drag = { source: Draggable | null; target: Droppable | null; activatorEvent: Event | null }

/** These functions return what screen readers announce during a drag, or undefined to announce nothing. */
export const announcements = {
  start({ source, activatorEvent }: Drag): string | undefined {
    if (!source) return undefined
    const said = t('{name} picked up', { name: nameOf(source) })
    if (!(activatorEvent instanceof KeyboardEvent)) return said
    return `${said}. ${t('Arrow keys move it, Space drops it, and Escape leaves it where it was.')}`
  },
  over({ source, target }: Drag): string | undefined {
    if (!source || !target || source.id === target.id) return undefined
    const name = nameOf(source)
    if (isSortable(source) && isSortable(target))
      return t('{name}, position {position}', { name, position: target.index + 1 })
    const title = paneTitle(target.data)
    return title && t('{name}, over {target}', { name, target: title })
  },
  end({ source }: Drag, isCancelled: boolean): string | undefined {
    if (!source) return undefined
    const name = nameOf(source)
    return isCancelled ? t('{name} left where it was', { name }) : t('{name} dropped', { name })
  },
}

/**
 * Returns what screen readers call a dragged element: the title of a pane's thread, a row's first line, or
 * the label of an element without text.
 */
function nameOf({ data, element, handle }: Draggable): string {
  const text = element instanceof HTMLElement ? element.innerText.trim().split('\n', 1)[0] : ''
  return paneTitle(data) ?? (text || (handle ?? element)?.getAttribute('aria-label') || t('Item'))
}

function paneTitle({ paneId }: Droppable['data']): string | undefined {
  return paneId === undefined
    ? undefined
    : useAppStore.getState().threads.find(({ id }) => id === paneId)?.title
}

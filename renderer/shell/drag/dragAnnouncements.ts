import { Accessibility, type Draggable, type Droppable } from '@dnd-kit/dom'
import { isSortable } from '@dnd-kit/dom/sortable'
import { t } from '../../frame/text/t.ts'
import { useAppStore } from '../../state/app/store.ts'

type Drag = { operation: { source: Draggable | null; target: Droppable | null } }

/** What a screen reader says of a drag. The toolkit's own texts name things by their ids, in English. */
export const spokenDrags = () =>
  Accessibility.configure({
    screenReaderInstructions: {
      draggable: t(
        'To move this, press Space, then the arrow keys. Space again drops it, and Escape leaves it where it was.',
      ),
    },
    announcements: {
      dragstart: ({ operation: { source } }: Drag) =>
        source ? t('{name} picked up', { name: nameOf(source) }) : undefined,
      dragover({ operation: { source, target } }: Drag) {
        if (!source || !target || source.id === target.id) return undefined
        const name = nameOf(source)
        if (isSortable(source) && isSortable(target))
          return t('{name}, position {position}', { name, position: target.index + 1 })
        const title = paneTitle(target.data)
        return title && t('{name}, over {target}', { name, target: title })
      },
      dragend({ operation: { source }, canceled }: Drag & { canceled: boolean }) {
        if (!source) return undefined
        const name = nameOf(source)
        return canceled ? t('{name} left where it was', { name }) : t('{name} dropped', { name })
      },
    },
  })

/** A row's first line. What has no text has a label. */
function nameOf({ data, element, handle }: Draggable): string {
  const text = element instanceof HTMLElement ? element.innerText.trim().split('\n', 1)[0] : ''
  return paneTitle(data) ?? (text || (handle ?? element)?.getAttribute('aria-label') || t('Item'))
}

function paneTitle({ paneId }: Droppable['data']): string | undefined {
  return paneId === undefined
    ? undefined
    : useAppStore.getState().threads.find(({ id }) => id === paneId)?.title
}

/*
 * Renders messages as a list in a modal, centers the found one and marks the matching text in all
 * of them. The rows are derived from the items on each render, and the text to mark is taken from
 * the found row before any row is drawn. The component keeps no state: the button and the modal's
 * own closing both call onReturn, and the parent decides when to stop rendering it.
 */
import type { ReactNode } from 'react'
import type { HostRuntimeItem } from '../../../contracts/records/threads/runtimeEvent.ts'
import { Button } from '../../../frame/controls/Button.tsx'
import { Modal } from '../../../frame/controls/Modal.tsx'
import { msg, t } from '../../../frame/text/t.ts'
import { textMatchOffsets } from '../../../contracts/helpers/textMatches.ts'
import { itemPlainText } from '../../../timeline/rows/itemPlainText.ts'
import { matchedText } from './matchedText.ts'

type Props = { itemId: string; items: HostRuntimeItem[]; query?: string; onReturn: () => void }

/**
 * An item of another type has no role. It is left out unless it is the found one, which then
 * appears without a sender.
 */
const ROLES: Partial<Record<string, 'user' | 'assistant'>> = {
  user_message: 'user',
  assistant_message: 'assistant',
}
/**
 * Defined outside the component so that the ref stays the same function. React calls a new ref
 * function after each render, which would undo the user's scrolling. It passes null on removal.
 */
const bringIntoView = (row: HTMLElement | null) => row?.scrollIntoView({ block: 'center' })

/** Shows a found message with the messages around it. */
export function SearchMatchFocusDialog({ itemId, items, query = '', onReturn }: Props) {
  // The found message stays even if its text is empty, and then shows a placeholder.
  const rows = items
    .map((item) => ({
      id: item.id,
      role: ROLES[item.type],
      text: itemPlainText(item).trim(),
      isHit: item.id === itemId,
    }))
    .filter(({ isHit, role, text }) => isHit || (role && text))
  // This result, not the query itself, is what gets marked in every row.
  const marked = matchedText(rows.find(({ isHit }) => isHit)?.text ?? '', query) ?? ''
  const footer = (
    <Button variant="tertiary" data-return="true" onPress={onReturn}>
      {t('Back to the conversation')}
    </Button>
  )
  // The modal is always open while rendered, so it disappears only once onReturn makes the parent
  // drop it.
  return (
    <Modal isOpen size="lg" title={t('Match in earlier history')} footer={footer} onOpenChange={onReturn}>
      <ol
        data-conversation-search-focus="true"
        tabIndex={0}
        className="flex max-h-[60vh] flex-col gap-1 overflow-y-auto"
      >
        {rows.map(({ id, role, text, isHit }) => (
          <li
            key={id}
            ref={isHit ? bringIntoView : undefined}
            data-row-item-id={id}
            data-exact-match={isHit || undefined}
            className={`rounded-md px-3 py-2 ${isHit ? 'bg-default' : ''}`}
          >
            <div className="flex gap-2 text-xs text-muted">
              {role && <span data-message-role={role}>{role === 'user' ? t('You') : t('Agent')}</span>}
              {isHit && (
                <span className="font-medium text-foreground">
                  {t(msg('Match', 'the message that a search found'))}
                </span>
              )}
            </div>
            <p className="wrap-anywhere whitespace-pre-wrap text-foreground">
              {text ? markMatches(text, marked) : t('(No text)')}
            </p>
          </li>
        ))}
      </ol>
    </Modal>
  )
}

/**
 * Splits the text into plain and marked pieces in turn. For "a hall, Hall" with offsets 2 and 8
 * and a query of four characters, the pieces are "a ", "hall", ", ", "Hall" and an empty rest.
 */
function markMatches(text: string, query: string): ReactNode[] {
  const offsets = textMatchOffsets(text, query, false)
  // Pieces are cut from the text, so they keep its letter case. After the last match, the next
  // offset is undefined and the slice runs to the end.
  const marked = offsets.flatMap((offset, index) => [
    <mark key={offset} className="bg-accent-soft font-semibold text-inherit">
      {text.slice(offset, offset + query.length)}
    </mark>,
    text.slice(offset + query.length, offsets[index + 1]),
  ])
  // Without matches, the first offset is undefined, so this slice is the whole text.
  return [text.slice(0, offsets[0]), ...marked]
}

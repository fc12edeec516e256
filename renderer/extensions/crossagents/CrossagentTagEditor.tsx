/*
 * Shows an agent's tags in a menu surface, where they can be removed one at a time or added by
 * typing. `normalizeTags` is applied to the incoming tags and again to that list with the typed
 * text appended, so display, comparison and the list sent on share one format. The component holds
 * just the open state and the typed text. The tags belong to the parent, which gets a complete new
 * list through `onChange`.
 */
import { Input } from '@heroui/react/input'
import { Plus, Tag, X } from 'lucide-react'
import { type KeyboardEvent, useState } from 'react'
import { isComposing } from '../../frame/util/isComposing.ts'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { ResponsiveMenuSurface } from '../../frame/controls/ResponsiveMenuSurface.tsx'
import { t } from '../../frame/text/t.ts'

const MAX_TAGS = 5
const MAX_TAG_LENGTH = 32

/** Converts tags to the format of the host: lower case, without duplicates. */
export function normalizeTags(tags: readonly string[]): string[] {
  // The leading '#' signs go before the cut, so they don't count towards the length: ' ##React '
  // becomes 'react'.
  const tidied = tags.map((tag) => tag.trim().replace(/^#+/, '').toLowerCase().slice(0, MAX_TAG_LENGTH))
  // Empty results are dropped before counting, and the first five distinct tags stay. A sixth tag
  // is therefore cut off and doesn't replace an older one.
  return [...new Set(tidied.filter(Boolean))].slice(0, MAX_TAGS)
}

type Props = {
  agentLabel: string
  tags: readonly string[]
  isBusy: boolean
  onChange: (tags: string[]) => void
}

export function CrossagentTagEditor({ agentLabel, tags, isBusy, onChange }: Props) {
  const [isOpen, setOpen] = useState(false)
  const [text, setText] = useState('')
  const current = normalizeTags(tags)
  const label = t('Tags of {agentLabel}', { agentLabel })

  function add(): void {
    const next = normalizeTags([...current, text])
    setText('')
    // A duplicate or a sixth tag leaves the list as it was, so nothing is sent: with ['react'],
    // typing '#React' gives ['react'] again.
    if (next.join('\0') !== current.join('\0')) onChange(next)
  }
  function handleKey(event: KeyboardEvent): void {
    // Keep all keys except Escape and Tab in this field, so that nothing around it reacts to them.
    if (event.key !== 'Escape' && event.key !== 'Tab') event.stopPropagation()
    // Enter can also confirm text that is still being composed, which mustn't add a tag.
    if (event.key === 'Enter' && !isComposing(event) && text.trim()) add()
  }

  return (
    <ResponsiveMenuSurface
      isOpen={isOpen}
      onOpenChange={setOpen}
      label={label}
      placement="bottom end"
      contentClassName="w-64"
      dialogClassName="space-y-2 p-3"
      trigger={
        <IconButton size="sm" label={label} isDisabled={isBusy}>
          <Tag />
        </IconButton>
      }
    >
      <h3 className="text-sm font-medium">{t('Good at')}</h3>
      {current.length === 0 ? (
        <p className="text-xs text-muted">{t('No tags.')}</p>
      ) : (
        <ul className="flex flex-wrap gap-1">
          {current.map((tag) => (
            <li key={tag} className="flex items-center rounded-md bg-default-soft pl-2 text-xs">
              #{tag}
              <IconButton
                size="sm"
                label={t('Remove {tag}', { tag })}
                tooltip={false}
                isDisabled={isBusy}
                onPress={() => onChange(current.filter((other) => other !== tag))}
              >
                <X />
              </IconButton>
            </li>
          ))}
        </ul>
      )}
      <div className="flex gap-1">
        <Input
          aria-label={t('Add a tag')}
          className="min-w-0 flex-1"
          maxLength={MAX_TAG_LENGTH}
          value={text}
          onChange={(event) => setText(event.target.value)}
          onKeyDown={handleKey}
        />
        <IconButton label={t('Add a tag')} isDisabled={isBusy || !text.trim()} onPress={add}>
          <Plus />
        </IconButton>
      </div>
    </ResponsiveMenuSurface>
  )
}

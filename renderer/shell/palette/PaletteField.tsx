/*
 * Draws the search row of the palette and reports typing through `onTextChange`. It keeps no text
 * of its own, so what was typed survives when the loading view gives way to the loaded palette and
 * a new input is mounted. Compact layouts get a shorter placeholder and an icon to close, others
 * an Esc button.
 */
import { Search, X } from 'lucide-react'
import type { ComponentProps } from 'react'
import { Button } from '../../frame/controls/Button.tsx'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { t } from '../../frame/text/t.ts'
import { useCompactLayout } from '../../runtime/values/viewport.ts'
import { usePaletteStore } from './usePaletteStore.ts'

export type PaletteText = { text: string; onTextChange: (text: string) => void }

/** The search input and the close button. They are shown while the rest of the palette is still loading. */
export function PaletteField({
  text,
  onTextChange,
  ...input
}: PaletteText & Omit<ComponentProps<'input'>, 'value' | 'onChange'>) {
  const isCompact = useCompactLayout()
  const close = usePaletteStore((state) => state.close)
  // The remaining props, such as the ref and the key handler, are spread last onto the input, so
  // they win over the attributes set before them. Their type leaves out `value` and `onChange`,
  // which would cut the input off from `text`.
  return (
    <div className="flex h-12 items-center gap-2.5 pr-2 pl-4">
      <Search aria-hidden className="size-4 shrink-0 text-muted" />
      <input
        aria-label={t('Search')}
        placeholder={t(isCompact ? 'Search…' : 'Search threads, messages, files and commands')}
        spellCheck={false}
        autoComplete="off"
        autoCapitalize="off"
        value={text}
        onChange={({ target }) => onTextChange(target.value)}
        className={`h-full min-w-0 flex-1 bg-transparent outline-none placeholder:text-muted ${isCompact ? 'text-[16px]' : 'text-base'}`}
        {...input}
      />
      {isCompact ? (
        <IconButton label={t('Close search')} tooltip={false} onPress={close}>
          <X />
        </IconButton>
      ) : (
        <Button
          size="sm"
          variant="ghost"
          aria-label={`Esc: ${t('Close search')}`}
          className="text-xs text-muted"
          onPress={close}
        >
          Esc
        </Button>
      )}
    </div>
  )
}

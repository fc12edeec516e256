/*
 * Copies a text and confirms it with a check mark and a changed tooltip. `CopyButton` hides the
 * changing text behind a callback with a stable identity, so a longer text alone doesn't render
 * the memoized `StillButton` again. After a successful copy, the `copy` state goes from confirming
 * to fading and back to undefined, with one timer for each phase.
 */
import { Check, Copy } from 'lucide-react'
import { useEffect, useState } from 'react'
import { IconButton } from '../../frame/controls/IconButton.tsx'
import { Tooltip } from '../../frame/controls/Tooltip.tsx'
import { memo } from '../../frame/text/memo.ts'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { copyText } from '../../frame/util/copyText.ts'
import { useStableCallback } from '../list/useStableCallback.ts'

const CONFIRMATION_MS = 1200
/** How long the tooltip takes to fade out. Its text must not change before that. */
const FADE_MS = 200

type Look = { label: string; className?: string }

export function CopyButton({ text, ...look }: Look & { text: string }) {
  const copyNewest = useStableCallback(() => copyText(text))
  return <StillButton {...look} onCopy={copyNewest} />
}

/** Memoized, because rendering a button and its tooltip for each new word costs more than the word. */
const StillButton = memo(function StillButton({
  label,
  className,
  onCopy,
}: Look & { onCopy: () => Promise<void> }) {
  const [copy, setCopy] = useState<{ phase: 'confirming' | 'fading' }>()
  const [isHinting, setHinting] = useState(false)
  useEffect(() => {
    if (!copy) return
    const timer =
      copy.phase === 'confirming'
        ? setTimeout(() => setCopy({ phase: 'fading' }), CONFIRMATION_MS)
        : setTimeout(() => setCopy(undefined), FADE_MS)
    // Another copy during the confirmation sets a new object, so this clears the old timer and the
    // full 1200 ms start again.
    return () => clearTimeout(timer)
  }, [copy])

  // Fading still counts as copied, so the label returns 1200 + 200 = 1400 ms after the copy.
  const name = copy ? t('Copied') : label
  return (
    <Tooltip
      content={name}
      delay={300}
      isOpen={copy ? copy.phase === 'confirming' : isHinting}
      onOpenChange={setHinting}
    >
      <IconButton
        size="sm"
        label={name}
        tooltip={false}
        className={className}
        onPress={() => void onCopy().then(() => setCopy({ phase: 'confirming' }), showFailure)}
      >
        {copy ? <Check className="size-3.5 text-success" /> : <Copy className="size-3.5" />}
      </IconButton>
    </Tooltip>
  )
})

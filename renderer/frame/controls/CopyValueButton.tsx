import Check from 'lucide-react/icons/check'
import Copy from 'lucide-react/icons/copy'
import { useEffect, useState } from 'react'
import { t } from '../text/t.ts'
import { toast } from '../toast/toast.ts'
import { copyText } from '../util/copyText.ts'
import { Button } from './Button.tsx'
import { Tooltip } from './Tooltip.tsx'

const CONFIRMATION_MS = 1500

export interface CopyValueButtonProps {
  value: string
  /** What is copied, for people who don't see the row it stands in. */
  label: string
  failureMessage: string
}

export function CopyValueButton({ value, label, failureMessage }: CopyValueButtonProps) {
  const [isCopied, setCopied] = useState(false)
  useEffect(() => {
    if (!isCopied) return
    const timer = setTimeout(() => setCopied(false), CONFIRMATION_MS)
    return () => clearTimeout(timer)
  }, [isCopied])

  const copy = () => {
    copyText(value).then(
      () => setCopied(true),
      () => toast.danger(failureMessage),
    )
  }
  const name = isCopied ? t('Copied') : t('Copy {label}', { label })
  return (
    <Tooltip content={name}>
      <Button isIconOnly size="sm" variant="ghost" aria-label={name} onPress={copy}>
        {isCopied ? <Check className="text-success" /> : <Copy />}
      </Button>
    </Tooltip>
  )
}

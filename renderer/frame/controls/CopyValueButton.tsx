import { useCopied } from '../util/useCopied.ts'
import Check from 'lucide-react/icons/check'
import Copy from 'lucide-react/icons/copy'
import { t } from '../text/t.ts'
import { toast } from '../toast/toast.ts'
import { copyText } from '../util/copyText.ts'
import { Button } from './Button.tsx'
import { Tooltip } from './Tooltip.tsx'

export interface CopyValueButtonProps {
  value: string
  /** What is copied. By default, the button's name and tooltip are "Copy" and this label. */
  label: string
  /** The button's name and tooltip, if "Copy" and the label aren't right. */
  copyLabel?: string
  failureMessage: string
}

export function CopyValueButton({ value, label, copyLabel, failureMessage }: CopyValueButtonProps) {
  const [isCopied, confirmCopy] = useCopied()

  const copy = () => {
    copyText(value).then(confirmCopy, () => toast.danger(failureMessage))
  }
  const name = isCopied ? t('Copied') : (copyLabel ?? t('Copy {label}', { label }))
  return (
    <Tooltip content={name}>
      <Button isIconOnly size="sm" variant="ghost" aria-label={name} onPress={copy}>
        {isCopied ? <Check className="text-success" /> : <Copy />}
      </Button>
    </Tooltip>
  )
}

import { Check, Copy } from 'lucide-react'
import { useEffect, useState } from 'react'
import { Tooltip } from '../../frame/controls/Tooltip.tsx'
import { Button } from '../../frame/controls/Button.tsx'
import { rich } from '../../frame/text/rich.ts'
import { msg, t } from '../../frame/text/t.ts'
import { copyText } from '../../frame/util/copyText.ts'
import { useBrowserTabsStore } from '../tabs/useBrowserTabsStore.ts'

const COPIED_MS = 1500

/** Shows the code that a sign-in page asks for, and copies it to the clipboard. */
export function BrowserDeviceCodeChip() {
  const deviceCode = useBrowserTabsStore((state) => state.usageLoginDeviceCode)
  return deviceCode && <DeviceCode key={deviceCode.code} {...deviceCode} />
}

function DeviceCode({ providerLabel, code }: { providerLabel: string; code: string }) {
  const [isCopied, setCopied] = useState(false)
  const copy = () =>
    copyText(code).then(
      () => setCopied(true),
      () => setCopied(false),
    )
  useEffect(() => {
    copyText(code).then(
      () => setCopied(true),
      () => undefined, // The user can still press the button to copy it.
    )
  }, [code])
  useEffect(() => {
    if (!isCopied) return
    const timer = setTimeout(() => setCopied(false), COPIED_MS)
    return () => clearTimeout(timer)
  }, [isCopied])
  const Icon = isCopied ? Check : Copy
  return (
    <Tooltip
      placement="bottom"
      delay={0}
      content={
        <>
          {isCopied && <p>{t('Copied')}</p>}
          <p>
            {rich('Enter <mono>{code}</mono> on the sign-in page.', {
              mono: <code className="font-mono" />,
              code,
            })}
          </p>
        </>
      }
    >
      <Button
        size="sm"
        variant="secondary"
        aria-label={t('Copy the code {code} for {provider}', { code, provider: providerLabel })}
        className="quorvane-overlay-header__controls max-w-42 shrink-0"
        onPress={() => void copy()}
      >
        <Icon aria-hidden />
        <span>{t(msg('Code', 'to enter on a sign-in page'))}</span>
        <span className="truncate font-mono">{code}</span>
      </Button>
    </Tooltip>
  )
}

/*
 * Shows a crash report with buttons that reload the page and copy the report. The text is
 * formatted once per render and used for both the display and the clipboard, so the user copies
 * exactly what is shown. The outcome of copying is the component's only state.
 */
import Check from 'lucide-react/icons/check'
import Copy from 'lucide-react/icons/copy'
import RotateCw from 'lucide-react/icons/rotate-cw'
import { useState } from 'react'
import { Button } from '../frame/controls/Button.tsx'
import { t } from '../frame/text/t.ts'
import { copyText } from '../frame/util/copyText.ts'
import { callHost } from '../runtime/bridge.ts'
import { type CrashReport, formatCrashReport } from './crashReport.ts'
import { CRASH_TITLES } from './crashTitles.ts'

/** Replaces the whole interface after a fatal failure. Works without any provider or store. */
export function CrashScreen({ report }: { report: CrashReport }) {
  // Undefined until the first attempt to copy has finished, then whether the last one succeeded.
  const [copied, setCopied] = useState<boolean>()
  const text = formatCrashReport(report)

  // The call fails on a page without a host, such as the one that shows all controls. Then let the browser
  // reload the page.
  const reload = () => callHost('reloadRenderer').catch(() => location.reload())
  // Handles the rejection too, so that a refused clipboard shows on the button instead of ending
  // as an unhandled rejection. The report stays selectable as text, so it can still be copied by
  // hand.
  const copy = () =>
    copyText(text).then(
      () => setCopied(true),
      () => setCopied(false),
    )

  return (
    <main
      data-renderer-crash-screen
      className="fixed inset-0 flex flex-col gap-4 bg-background px-6 pt-[max(3.5rem,calc(env(safe-area-inset-top)+1rem))] pb-6 text-foreground"
    >
      <header role="alert" className="mx-auto flex w-full max-w-conversation flex-col gap-1">
        <p className="text-xs text-danger">{t('Quorvane crashed')}</p>
        <h1 className="text-lg font-semibold">{CRASH_TITLES[report.kind]()}</h1>
        <p className="text-muted">
          {t(
            'Your work is safe on the host. Reload to continue. If it happens again, copy the report and send it to us.',
          )}
        </p>
        <div className="flex gap-2 pt-3">
          <Button size="sm" variant="secondary" onPress={reload}>
            <RotateCw /> {t('Reload')}
          </Button>
          <Button size="sm" variant="secondary" onPress={copy}>
            {copied ? <Check /> : <Copy />} {copyLabel(copied)}
          </Button>
        </div>
      </header>
      <pre className="mx-auto min-h-0 w-full max-w-conversation overflow-auto rounded-md bg-surface p-3 text-xs wrap-anywhere whitespace-pre-wrap text-muted select-text">
        {text}
      </pre>
    </main>
  )
}

/**
 * Tests for undefined first, because a plain check for a falsy value would show a failure before
 * anything was copied.
 */
function copyLabel(copied: boolean | undefined): string {
  if (copied === undefined) return t('Copy report')
  return copied ? t('Copied') : t('Copy failed')
}

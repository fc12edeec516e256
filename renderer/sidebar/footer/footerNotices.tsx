/*
 * Provides the two footer notices that come and go: the progress of an app update and the button
 * for what's new. Each reads its own store and returns null when it has nothing to show, so the
 * footer can render both without conditions. Both adapt to the footer's form, with details such as
 * the progress bar only in rows.
 */
import { Download, RotateCw, Sparkles, X } from 'lucide-react'
import { AnimatedNumber } from '../../frame/controls/AnimatedNumber.tsx'
import { t } from '../../frame/text/t.ts'
import { showFailure } from '../../frame/toast/showFailure.ts'
import { callHost } from '../../runtime/bridge.ts'
import { serviceUrls } from '../../shell/serviceUrls.ts'
import { useWhatsNewNotice, useWhatsNewStore } from '../../shell/news/useWhatsNewStore.ts'
import { updateProgressView } from '../../shell/update/updateProgressView.ts'
import { useAppUpdateProgressStore } from '../../shell/update/useAppUpdateProgressStore.ts'
import { RowControl } from '../RowControl.tsx'
import { FooterButton, type FooterForm } from './FooterButton.tsx'
import { WithDot } from './footerItems.tsx'

export function UpdateProgressIndicator({ form }: { form: FooterForm }) {
  const { phase, version, downloadPercent, downloadTransferred, downloadTotal } = useAppUpdateProgressStore()
  // Once the download is complete, the indicator turns into a button that asks the host to install
  // the update. The version may be missing, so there is a label without it.
  if (phase === 'downloaded') {
    const label = version
      ? t('Restart to update to {updateVersion}', { updateVersion: version })
      : t('Restart to update')
    return (
      <FooterButton
        form={form}
        icon={<RotateCw />}
        label={label}
        onPress={() => void callHost('installUpdate').catch(showFailure)}
      />
    )
  }
  if (phase !== 'downloading') return null
  const { determinate, percent, byteLine } = updateProgressView(
    downloadPercent,
    downloadTransferred,
    downloadTotal,
  )
  const label = t('Downloading update')
  // Missing parts drop out. A known 42 percent without a byte line gives `42%`. With neither part,
  // `aria-valuetext` is omitted and the title is just the label.
  const progress = [determinate && `${percent}%`, byteLine].filter(Boolean).join(' · ')
  // Without a known total there is no `aria-valuenow`, which tells assistive technology that the
  // progress is indeterminate. The bar is then half full and pulses, so its width means nothing.
  // In the icon forms the icon pulses instead.
  return (
    <div
      role="progressbar"
      aria-label={label}
      aria-valuenow={determinate ? percent : undefined}
      aria-valuetext={progress || undefined}
      title={progress ? `${label} — ${progress}` : label}
      className="flex h-row shrink-0 items-center gap-2 px-1.5 text-xs text-muted"
    >
      <Download aria-hidden className={`size-4 ${form === 'row' ? 'ms-0.5' : 'motion-safe:animate-pulse'}`} />
      {form === 'row' && (
        <div className="h-1 flex-1 rounded-full bg-default">
          <div
            style={{ width: `${determinate ? percent : 50}%` }}
            className={`h-full rounded-full bg-accent transition-[width] duration-300 ${determinate ? '' : 'motion-safe:animate-pulse'}`}
          />
        </div>
      )}
      {form === 'row' && determinate && <AnimatedNumber value={percent} suffix="%" />}
    </div>
  )
}

export function WhatsNewButton({ form }: { form: FooterForm }) {
  const isHidden = useWhatsNewStore((news) => news.whatsNewHidden)
  const hasUnseen = useWhatsNewNotice()
  // Hiding the button lasts only until there is something unseen, which brings it back. Without a
  // changelog URL it doesn't appear at all.
  if (!serviceUrls().changelog || (isHidden && !hasUnseen)) return null
  // This may follow the early return because `getState` isn't a hook. The two hooks above must run
  // on every render.
  const { openWhatsNew, hideWhatsNew } = useWhatsNewStore.getState()
  // The control for hiding is a suffix, so it exists only in the row form.
  return (
    <FooterButton
      form={form}
      icon={
        <WithDot isShown={hasUnseen} color="bg-accent">
          <Sparkles />
        </WithDot>
      }
      label={t("What's new")}
      onPress={openWhatsNew}
      suffix={
        <RowControl label={t('Hide')} onClick={hideWhatsNew}>
          <X />
        </RowControl>
      }
    />
  )
}

/*
 * Lets the user choose an Ollama model to download, and shows the progress and the outcome. The
 * panel keeps no state of its own: `download` holds the typed tag, the current run and the
 * functions that start and stop it, and the panel derives from them what to show. While a download
 * runs, the field is locked and a progress bar with a stop button replaces the download button. A
 * failed or stopped run brings the button back as "Try again", with the output below.
 */
import { Check, ExternalLink } from 'lucide-react'
import { Button } from '../../../frame/controls/Button.tsx'
import { FormError } from '../../../frame/controls/FormError.tsx'
import { t } from '../../../frame/text/t.ts'
import { openExternalWithToast } from '../../../runtime/values/links.ts'
import type { OllamaPull } from '../ollama/useOllamaPull.ts'
import { Hint } from '../shared/panelParts.tsx'
import { type ModelSuggestion, FieldLink, ModelNameCombobox } from './ModelNameCombobox.tsx'

/**
 * The query narrows the search to models with tool support, in line with the suggestions below.
 */
const LIBRARY_URL = 'https://ollama.com/search?c=tools'

/** Models that support tool calls, which every agent needs. */
const SUGGESTIONS: readonly ModelSuggestion[] = [
  { name: 'Qwen3 Coder', tag: 'qwen3-coder:30b', sizeLabel: '19 GB' },
  { name: 'GPT-OSS', tag: 'gpt-oss:20b', sizeLabel: '14 GB' },
  { name: 'Devstral', tag: 'devstral:24b', sizeLabel: '14 GB' },
  { name: 'Qwen3', tag: 'qwen3:8b', sizeLabel: '5 GB' },
]

export function OllamaPullPanel({
  download,
  destinationLabel,
}: {
  download: OllamaPull
  /**
   * Cut off if it's too long for the row, which is why the full text is also set as the tooltip.
   */
  destinationLabel: string
}) {
  // `percent` is undefined while the progress isn't known. The bar then pulses at full width, no
  // number is shown, and the missing `aria-valuenow` tells screen readers that the progress is
  // indeterminate. A known 0 is kept by `??` and gives an empty bar.
  const { run, percent, output, cancelling } = download
  // A download that is being stopped still counts as pulling, even if `running` is already false.
  // Otherwise the user could edit the tag and start another download before the stop is complete.
  const isPulling = download.running || cancelling
  // Success keeps the field locked and the download button hidden, so the panel offers no second
  // download as long as this run is the current one.
  const isDone = run?.phase === 'success'
  // Before the first download `run` is undefined, so neither this nor `isDone` holds and the
  // button reads "Download".
  const hasEnded = run?.phase === 'failed' || run?.phase === 'cancelled'
  // `run.error` isn't limited to failed runs. During a download it turns "Stop" into "Try to stop
  // again" and is shown by itself, whereas a failed run puts its own sentence before it, or
  // advises checking Ollama if there is no error text.
  return (
    <div className="space-y-2">
      <ModelNameCombobox
        label={t('Model to download')}
        action={
          <FieldLink onPress={() => openExternalWithToast(LIBRARY_URL)}>
            {t('Browse models')}
            <ExternalLink aria-hidden />
          </FieldLink>
        }
        placeholder="qwen3-coder:30b"
        options={SUGGESTIONS}
        value={download.tagInput}
        onChange={download.setTagInput}
        isReadOnly={isPulling || isDone}
      />
      <div className="flex items-center justify-between gap-4">
        <p title={destinationLabel} className="truncate text-xs text-muted">
          {destinationLabel}
        </p>
        {!isPulling && !isDone && (
          <Button className="shrink-0" isDisabled={!download.canDownload} onPress={download.startDownload}>
            {hasEnded ? t('Try again') : t('Download')}
          </Button>
        )}
      </div>
      <FormError text={download.tagInvalid ? t('Invalid Ollama model tag.') : undefined} />
      <FormError text={download.unavailableReason} />
      {isPulling && (
        <div className="flex items-center gap-3 text-xs">
          <span role="status">{cancelling ? t('Stopping…') : t('Downloading…')}</span>
          <div
            role="progressbar"
            aria-label={t('Download')}
            aria-valuenow={percent}
            className="h-1 flex-1 overflow-hidden rounded-full bg-default-soft"
          >
            <div
              className={`h-full bg-accent ${percent === undefined ? 'animate-pulse' : ''}`}
              style={{ width: `${percent ?? 100}%` }}
            />
          </div>
          {percent !== undefined && <span className="tabular-nums">{percent}%</span>}
          <Button variant="secondary" onPress={download.cancelDownload}>
            {run?.error ? t('Try to stop again') : t('Stop')}
          </Button>
        </div>
      )}
      {isDone && (
        <p role="status" className="flex items-center gap-1.5 text-xs text-foreground">
          <Check aria-hidden className="size-3.5 text-success" />
          {t('{model} is ready.', { model: run.tag })}
        </p>
      )}
      {run?.inventoryRefreshFailed && (
        <FormError text={t("The agents' model lists couldn't be refreshed.")} />
      )}
      {run?.phase === 'cancelled' && <Hint role="status">{t('The download was stopped.')}</Hint>}
      <FormError
        text={
          run?.phase === 'failed'
            ? `${t('The download failed.')}\n${run.error ?? t('Make sure Ollama is running on that machine.')}`
            : run?.error
        }
      />
      {hasEnded && output && (
        <details className="text-xs text-muted">
          <summary className="cursor-pointer">{t('Output')}</summary>
          <pre className="mt-1 max-h-32 overflow-auto rounded-md bg-default-soft p-2 whitespace-pre-wrap">
            {output}
          </pre>
        </details>
      )}
    </div>
  )
}

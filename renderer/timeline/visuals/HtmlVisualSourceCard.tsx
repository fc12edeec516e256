/*
 * Shows the HTML source in a card with a copy button and a status line, both while the page is
 * being written and when it can't run.
 */
import { CodeXml } from 'lucide-react'
import { t } from '../../frame/text/t.ts'
import { CopyButton } from '../markdown/CopyButton.tsx'
import { VisualCard, VisualSource, VisualStatus } from './VisualCard.tsx'

type Props = { html: string; title?: string; complete?: boolean; isStreaming?: boolean; status?: string }

/** Shows the source of an HTML page that can't be run. */
export function HtmlVisualSourceCard({ html, title, complete = true, isStreaming = false, status }: Props) {
  // While streaming, `status` is ignored. After that it takes precedence over `complete`, which
  // only chooses the text if no status was given.
  return (
    <VisualCard
      data-quorvane-inline-visual="true"
      icon={CodeXml}
      title={title || t('HTML')}
      actions={<CopyButton text={html} label={t('Copy source')} />}
    >
      <VisualStatus>
        {isStreaming ? t('Writing…') : (status ?? (complete ? t('Ready') : t('Incomplete')))}
      </VisualStatus>
      <VisualSource text={html} lang="html" />
    </VisualCard>
  )
}

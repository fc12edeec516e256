/*
 * Gives the same text to the code block and to the copy button, which is left out as long as the
 * text is empty.
 */
import { t } from '../../frame/text/t.ts'
import { CodeBlock } from './CodeBlock.tsx'
import { CopyButton } from './CopyButton.tsx'

/** A fenced code block with a copy button. */
export function CodeFrame({ text, lang }: { text: string; lang: string }) {
  return (
    <div className="quorvane-code-frame quorvane-output-surface">
      {text && <CopyButton text={text} label={t('Copy code')} className="quorvane-code-frame__copy" />}
      <CodeBlock text={text} lang={lang} />
    </div>
  )
}

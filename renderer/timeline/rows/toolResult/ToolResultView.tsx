/*
 * Shows the text result of a tool call in the form that suits its content. classifyToolResultText
 * picks the form, and a list of records becomes a disclosure whose entries open one by one. Each
 * entry divides its record into a title, a detail text and remaining fields, using the keys that
 * were chosen for the whole list.
 */
import { List } from 'lucide-react'
import { Fragment, useMemo } from 'react'
import { t } from '../../../frame/text/t.ts'
import { firstText } from '../../../state/conversation/items/payload.ts'
import { CommandOutputViewport } from '../../CommandOutputViewport.tsx'
import { MarkdownOrPlainText } from '../../markdown/MarkdownOrPlainText.tsx'
import { LINE_BODY, LineButton, LineIcon, useRowDisclosure } from '../RowLine.tsx'
import { readableValue } from '../tools/readableValue.ts'
import { ToolRowRightLabel } from '../tools/ToolRowFrame.tsx'
import { classifyToolResultText, type ResultList } from './classifyToolResultText.ts'

export function ToolResultView({ resultText }: { resultText: string }) {
  const result = useMemo(() => classifyToolResultText(resultText), [resultText])
  // Covers blank results and those in which an error message was found.
  if (result.kind === 'none') return null
  if (result.kind === 'list') return <ResultListDisclosure list={result.list} />
  if (result.kind === 'json') return <CommandOutputViewport text={result.text} language="json" />
  return <MarkdownOrPlainText text={result.text} />
}

function ResultListDisclosure({ list }: { list: ResultList }) {
  const [isOpen, toggle] = useRowDisclosure()
  return (
    <div>
      <LineButton isExpanded={isOpen} onClick={toggle}>
        <LineIcon icon={List} />
        {t('Results')}
        <ToolRowRightLabel>
          {t('{count, plural, one {# result} other {# results}}', { count: list.items.length })}
        </ToolRowRightLabel>
      </LineButton>
      {isOpen && (
        <ul className={LINE_BODY}>
          {list.items.map((item, index) => (
            <ResultListEntry key={index} {...list} item={item} />
          ))}
        </ul>
      )}
    </div>
  )
}

function ResultListEntry({
  item,
  labelKey = '',
  detailKeys,
}: ResultList & { item: Record<string, unknown> }) {
  const [isOpen, toggle] = useRowDisclosure()
  const title = firstText(item, labelKey)
  // Keys without text contribute nothing, so the join leaves no blank paragraphs.
  const detail = detailKeys.flatMap((key) => firstText(item, key) ?? []).join('\n\n')
  // Leaves out only strings that the title or detail keys cover. With labelKey "title" and
  // detailKeys ["summary"], the record {title: "A", summary: "B", size: 7} leaves just size as a
  // field. A number under "title" would stay a field too, because the test for strings comes
  // first.
  const fields = Object.entries(item)
    .filter(([key, value]) => typeof value !== 'string' || (key !== labelKey && !detailKeys.includes(key)))
    .map(([label, value]) => ({ label, text: readableValue(value) }))
  // The closed line shows the detail or, if there is none, the fields on one line. Opening the
  // entry shows both in full.
  return (
    <li>
      <LineButton isExpanded={isOpen} onClick={toggle}>
        {title && <span className="max-w-2/3 shrink-0 truncate font-mono text-foreground">{title}</span>}
        <span className="truncate">
          {detail || fields.map(({ label, text }) => `${label}: ${text}`).join(', ')}
        </span>
      </LineButton>
      {isOpen && detail && <MarkdownOrPlainText text={detail} />}
      {isOpen && fields.length > 0 && (
        <dl className="my-1 grid grid-cols-[auto_1fr] gap-x-3 text-chat-meta">
          {fields.map(({ label, text }) => (
            <Fragment key={label}>
              <dt className="font-mono text-muted">{label}</dt>
              <dd className="wrap-anywhere whitespace-pre-wrap">{text}</dd>
            </Fragment>
          ))}
        </dl>
      )}
    </li>
  )
}

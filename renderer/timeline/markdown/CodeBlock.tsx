import { useEffect, useMemo, useRef, useState } from 'react'
import { memo } from '../../frame/text/memo.ts'
import { ignoreFailure } from '../../contracts/helpers/ignoreFailure.ts'
import { escapeHtml } from './code/escapeHtml.ts'
import { cachedHighlight, highlightCode, type Highlighted } from './code/highlightCode.ts'
import { highlightLanguageOf, type HighlightLanguage } from './code/languages.ts'

const MAX_HIGHLIGHTED_LENGTH = 100_000
/**
 * How many lines get their colours in one frame. If the highlighter loads late, it returns hundreds of lines
 * at once, and rendering them all would take longer than a frame.
 */
const LINES_COLOURED_A_FRAME = 60

export function CodeBlock({
  text,
  lang,
  className = '',
}: {
  text: string
  lang: string
  className?: string
}) {
  const language = text.length <= MAX_HIGHLIGHTED_LENGTH ? highlightLanguageOf(lang) : undefined
  return (
    <pre className={`font-mono wrap-anywhere whitespace-pre-wrap ${className}`}>
      {language ? <HighlightedCode key={language} text={text} language={language} /> : <code>{text}</code>}
    </pre>
  )
}

/** Colours follow the text with a short delay. Until then, new text is shown without colours. */
function HighlightedCode({ text, language }: { text: string; language: HighlightLanguage }) {
  const highlighted = useHighlighted(text, language)
  const seen = useMemo(() => highlighted?.text.split(/\r?\n/) ?? [], [highlighted])
  const [coloured, setColoured] = useState(highlighted ? Infinity : LINES_COLOURED_A_FRAME)
  const isBehind = coloured < seen.length
  useEffect(() => {
    if (!isBehind) return undefined
    const frame = requestAnimationFrame(() => setColoured(coloured + LINES_COLOURED_A_FRAME))
    return () => cancelAnimationFrame(frame)
  }, [isBehind, coloured])
  return (
    <code data-highlighted={highlighted?.text === text && !isBehind}>
      {text.split(/\r?\n/).map((line, index) => {
        const start = index < coloured ? seen[index] : undefined
        const html =
          start !== undefined && line.startsWith(start)
            ? highlighted!.lines[index] + escapeHtml(line.slice(start.length))
            : escapeHtml(line)
        return <CodeLine key={index} html={html} />
      })}
    </code>
  )
}

/**
 * A line of code. It is a block element, so that the browser needn't lay out the other lines again when one
 * is added.
 */
const CodeLine = memo(function CodeLine({ html }: { html: string }) {
  return <span className="block" dangerouslySetInnerHTML={{ __html: `${html}\n` }} />
})

/**
 * Highlights a text that may be growing. Sends one request at a time, and the next one for the latest text.
 */
function useHighlighted(text: string, language: HighlightLanguage): Highlighted | undefined {
  const cached = useMemo(() => cachedHighlight(text, language), [text, language])
  const [last, setLast] = useState({ askedFor: cached?.text, highlighted: cached })
  const isBusy = useRef(false)
  useEffect(() => {
    if (cached || isBusy.current || last.askedFor === text) return
    isBusy.current = true
    ignoreFailure(
      highlightCode(text, language, last.highlighted).then((highlighted) => {
        isBusy.current = !highlighted // After a failure, this block stays as it is. A later one tries again.
        if (highlighted) setLast({ askedFor: text, highlighted })
      }),
    )
  }, [text, language, cached, last])
  return cached ?? last.highlighted
}

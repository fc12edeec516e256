/** Texts up to this length mostly fit, and are never split. */
const LONGEST_WHOLE = 28
const KEPT_END = 12

/** A one-line text that is shortened before its end, because names such as branches often differ there. */
export function MiddleCutText({ text, className = '' }: { text: string; className?: string }) {
  if (text.length <= LONGEST_WHOLE) return <span className={`truncate ${className}`}>{text}</span>
  return (
    <span role="img" aria-label={text} title={text} className={`flex min-w-0 whitespace-pre ${className}`}>
      <span className="truncate">{text.slice(0, -KEPT_END)}</span>
      <span className="shrink-0">{text.slice(-KEPT_END)}</span>
    </span>
  )
}

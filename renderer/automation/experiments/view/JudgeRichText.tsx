/**
 * Renders paragraphs, `code` and **bold** text. Ignores all other formatting, such as links, because the
 * agent that wrote this text has read untrusted text.
 */
export function JudgeRichText({ text }: { text: string }) {
  return (
    <div className="space-y-2 wrap-anywhere whitespace-pre-line">
      {text.split(/(?:\r?\n){2,}/).map((paragraph, index) => (
        <p key={index}>{paragraph.split(/(`[^`\n]+`|\*\*[^*\n]+\*\*)/).map(renderSpan)}</p>
      ))}
    </div>
  )
}

/** `split` puts the formatted parts (code and bold text) at odd indexes, and plain text at even ones. */
function renderSpan(span: string, index: number) {
  if (index % 2 === 0) return span
  return span.startsWith('`') ? (
    <code key={index} className="rounded-sm bg-default-soft px-1 font-mono text-xs">
      {span.slice(1, -1)}
    </code>
  ) : (
    <strong key={index} className="font-semibold">
      {span.slice(2, -2)}
    </strong>
  )
}

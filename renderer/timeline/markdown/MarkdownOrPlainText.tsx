/** notBuilt: the text as it was written, until there is a markdown renderer. */
export function MarkdownOrPlainText({ text }: { text: string }) {
  return <div className="wrap-anywhere whitespace-pre-wrap">{text}</div>
}

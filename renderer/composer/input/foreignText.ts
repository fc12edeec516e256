/** Returns text that was copied or dragged from another program. Some programs only provide it as HTML. */
export function foreignText(data: DataTransfer | null): string {
  return data?.getData('text/plain') || textOfHtml(data?.getData('text/html') ?? '')
}

const LINES = 'address,article,blockquote,dd,div,dt,figure,footer,h1,h2,h3,h4,h5,h6,header,li,pre,section,tr'
const PARAGRAPHS = 'ol,p,table,ul'

function textOfHtml(html: string): string {
  // Parse the HTML into a separate document, which doesn't load resources or run scripts.
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  for (const unseen of body.querySelectorAll('script, style, template')) unseen.remove()
  const texts = document.createTreeWalker(body, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    const isLayout = text.parentElement?.matches('table, thead, tbody, tr, ol, ul') && !text.data.trim()
    if (isLayout) text.data = ''
    else if (!text.parentElement?.closest('pre')) text.data = text.data.replace(/[ \t\r\n]+/g, ' ')
  }
  for (const lineBreak of body.querySelectorAll('br')) lineBreak.replaceWith('\n')
  for (const cell of body.querySelectorAll('td + td, th + th, th + td')) cell.prepend('\t')
  const separate = (selector: string, by: string) => {
    for (const block of body.querySelectorAll(selector)) {
      block.before(by)
      block.after(by)
    }
  }
  separate(LINES, '\v')
  separate(PARAGRAPHS, '\f')
  return (
    (body.textContent ?? '')
      .replaceAll('\u00a0', ' ')
      // `\v` marks the edge of a line, `\f` that of a paragraph. Replace adjacent marks with a single line
      // break or empty line.
      .replace(/ *[\v\f][ \v\f]*/g, (ends) => (ends.includes('\f') ? '\n\n' : '\n'))
      .replace(/^\s*\n|\s+$/g, '')
  )
}

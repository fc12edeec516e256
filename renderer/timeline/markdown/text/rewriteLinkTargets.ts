import { mapOutsideFences } from './fences.ts'

type WrittenTarget = {
  target: string
  isImage: boolean
  /** The character before the link. */
  before: string
}

/** A link's label may contain brackets, as in `app/[id]/page.tsx`, but no other link. */
const CODE_SPAN_OR_LINK =
  /(?<!`)(`+)(?!`)[\s\S]*?(?<!`)\1(?!`)|(!?\[[^\][]*(?:\[[^\][]*\](?!\()[^\][]*)*\])\((?:<([^>\r\n]*)>|((?:[^()\r\n]|\([^()\r\n]*\))*?))( +"[^"\r\n]*")?\)/g

/** Replaces the targets of links and images for which `resolve` returns a new one. Code is left as it is. */
export function rewriteLinkTargets(
  text: string,
  resolve: (written: WrittenTarget) => string | undefined,
): string {
  if (!text.includes('](')) return text
  const rewrite = (prose: string) =>
    prose.replace(
      CODE_SPAN_OR_LINK,
      (
        whole,
        _ticks,
        label: string | undefined,
        angled: string | undefined,
        bare: string | undefined,
        title: string | undefined,
        index: number,
      ) => {
        const target = (angled ?? bare ?? '').trim()
        const url =
          label && resolve({ target, isImage: label.startsWith('!'), before: prose.charAt(index - 1) })
        return url ? `${label}(<${url}>${title ?? ''})` : whole
      },
    )
  // An indented line is code, unless it is an item of a nested list, or an image below one.
  const isCode = (line: string) => /^(?: {4}|\t)(?!\s*(?:[-*+] |\d+[.)] |!\[))/.test(line)
  return mapOutsideFences(text, (lines) => {
    let [result, prose] = ['', '']
    for (const line of lines) {
      if (isCode(line)) [result, prose] = [result + rewrite(prose) + line, '']
      else prose += line
    }
    return result + rewrite(prose)
  })
}

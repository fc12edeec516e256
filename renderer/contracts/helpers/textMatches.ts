/**
 * Returns the positions of the query in the text. Doesn't convert the text to lower case, because some
 * letters become longer and the positions would be wrong.
 */
export function textMatchOffsets(text: string, query: string, caseSensitive: boolean): number[] {
  if (!query) return []
  // The text may have a line break where the query has a space.
  const pattern = query.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&').replace(/\s/g, '\\s')
  return Array.from(text.matchAll(new RegExp(pattern, caseSensitive ? 'g' : 'gi')), ({ index }) => index)
}

/**
 * Approximates the visible text of Markdown: keeps the text of links and the contents of code blocks, and
 * removes marks of emphasis.
 */
export const withoutMarkup = (markdown: string): string => withProse(markdown, proseWithoutMarkup)

/**
 * Returns the visible text of a message from the user. Such messages are shown as written, except for fences,
 * the marks of bold text and the addresses of links.
 */
export const withoutUsersMarkup = (text: string): string =>
  withProse(text, (prose) =>
    prose.replace(
      USERS_MARKUP,
      (written: string, strong?: string, label?: string) => strong ?? label ?? written,
    ),
  )

/**
 * Matches bold text and links. The first alternative matches inline code, so that it stays unchanged and is
 * shown with its backticks.
 */
const USERS_MARKUP =
  /`+[^\n`]+`+|(?<!(?![\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}])[\p{L}\p{N}*])\*\*(?=[\p{L}\p{N}"'“‘(])([^\n*]*[^\s*])\*\*(?!(?![\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}])[\p{L}\p{N}*])|\[([^\][\n]+)\]\(https?:[^\s()]*\)/gu

function withProse(markdown: string, read: (prose: string) => string): string {
  let shown = ''
  let end = 0
  for (const block of markdown.matchAll(CODE_BLOCK)) {
    const [written, before = '', , code = ''] = block
    shown += read(markdown.slice(end, block.index))
    // Code in a list is shown without the indentation of its list item.
    shown += code.replace(new RegExp(`\\n[ \\t>]{0,${before.length}}`, 'g'), '\n')
    end = block.index + written.length
  }
  return shown + read(markdown.slice(end))
}

/**
 * Matches a code block: the text before its opening fence, the fence, and the lines up to the next such fence
 * or the end.
 */
const CODE_BLOCK =
  /^([ \t>]*(?:(?:[-*+]|\d{1,9}[.)])[ \t]+)*)(`{3,}|~{3,})[^`\n]*$([\s\S]*?)(?:\n[ \t>]*\2[`~]*[ \t]*$|(?![\s\S]))/gm

function proseWithoutMarkup(markdown: string): string {
  const text = markdown
    .replace(/`|^#+ /gm, '')
    .replace(/\[([^\]\n]*)\]\([^)\s/\\]*(?:[/\\][^)\n]*)?\)/g, '$1')
    .replace(/\n[ \t]+/g, '\n')
    .replace(EMPHASIS, '$2')
    .replace(EMPHASIS, '$2')
  return withoutMarksInWords(text)
}

/** Matches emphasis in Markdown, but not `__init__`, `src/**` and `2**8`. */
const EMPHASIS =
  /(?<![\p{L}\p{N}\\/*_~])(?!__[\p{L}\p{N}_]+__|_[\p{L}\p{N}]+_[\p{L}\p{N}])(\*{1,3}|_{1,3}|~~)(?=[^\s*_])([^\n]*?[^\s*_])\1(?![\p{L}\p{N}*_])/gu

const CJK =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\u3000-\u303f\uff00-\uffef]/u

/**
 * Chinese, Japanese and Korean text has no spaces around emphasized words, so also remove marks of emphasis
 * inside words.
 */
const withoutMarksInWords = (text: string): string =>
  text.replace(
    /(?<![\\/*])(\*{1,3}|~~)(?=[^\s*])([^\n*]*[^\s*])\1(?!\*)/g,
    (written: string, _marks: string, content: string, start: number) => {
      const around = [text[start - 1], content[0], content.at(-1), text[start + written.length]]
      return around.some((character) => CJK.test(character ?? '')) ? content : written
    },
  )

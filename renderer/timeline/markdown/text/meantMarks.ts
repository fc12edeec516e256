/* Decides whether a character such as an asterisk is Markdown, or just a part of the text around it. */

/**
 * A piece of text that may be markup. `before` and `after` are the characters next to it, empty at the ends
 * of the text. `run` is the word that leads up to it.
 */
export type Written = { text: string; run: string; before: string; after: string; isBeginning: boolean }
type Sides = { before: string; after: string; isStrong: boolean }

/**
 * Matches Chinese, Japanese and Korean letters and punctuation, which often follow a mark without a space.
 */
const CJK =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\u3000-\u303f\uff00-\uffef]/u
const WORD = /[\p{L}\p{N}]/u

/** Whether a mark begins emphasis. It doesn't in `x*2*3`, `src/**`, `"*.ts"` and `a,*b`. */
export function opensEmphasis({ before, after, isStrong }: Sides): boolean {
  if (/^\s?$/.test(after)) return false
  if (!/^$|[\s([{“‘«¿¡—–|*_~]/.test(before) && !CJK.test(before) && !(isStrong && /["',:;>-]/.test(before)))
    return false
  return isStrong ? !/[/),;\]]/.test(after) : !/[-./,)\]}=<>&|;:%]/.test(after)
}

export function closesEmphasis({ before, after, isStrong }: Sides): boolean {
  if (/^\s?$/.test(before) || (!isStrong && /[/([{|=<,]/.test(before))) return false
  if (CJK.test(before) || CJK.test(after) || /^\s?$/.test(after)) return true
  // Accepts the plural of a name, as in `**Node**s`.
  if (WORD.test(after)) return isStrong && after === 's' && WORD.test(before)
  return /[-.,;:!?)\]}"'”’»—–…|<*_~]/.test(after)
}

/**
 * Whether emphasis and parentheses overlap instead of being nested. They do in code such as `int
 * (*bind)(stmt*, int)` and `*a = (Table*)b`.
 */
export const crossesParenthesis = (before: string, content: string): boolean =>
  (before === '(' && /^[^()]*\)/.test(content)) || /(?<!:-?)\([^()]*$/.test(content)

/**
 * Whether a backslash is meant to escape Markdown. In a path or a regular expression, it is part of the text.
 */
export function isMeantEscape({ text, run, after }: Written): boolean {
  if (text === '\\\\' && run === '' && WORD.test(after)) return false
  if (/\\[\p{L}\p{N}(]|(?:^|[^\p{L}])[a-z]:$|^\.{1,2}$|[/|^]$/iu.test(run)) return false
  return run === '' || /[\\`*_{}[\]()#+!|<>~$]/.test(text[1]!) || /^\d+$/.test(run)
}

/** Whether the text is a formula. None of "$5 and $10", "$HOME/bin:$PATH" and "kill $$" is one. */
export function isFormula({ text, before, after, isBeginning }: Written): boolean {
  if (isBeginning) return /^(?:\$\$|\\\[)\s*$/.test(text)
  const [, fence = '', content = ''] = /^(\$+|\\[([])([^]*?)(?:\$+|\\[)\]])\s*$/.exec(text) ?? []
  if (!content.trim()) return false
  // Rejects "\[ x \] with \( y \)" as a whole, because its first formula already ends at "\]".
  if (fence.startsWith('\\') && content.includes(fence === '\\[' ? '\\]' : '\\)')) return false
  // Rejects code such as `/^[a-z_$][\w$]/`, but accepts the interval "$]a, b[$".
  if (/^[\])}]/.test(content) && !content.endsWith('[')) return false
  if (fence === '$' || fence === '\\(') {
    if (/[\p{L}\p{N}$/\\^*}|]/u.test(before) && !CJK.test(before)) return false
    if (/[\p{L}\p{N}$/\\{(]/u.test(after) && !CJK.test(after)) return false
    if (/^\s/.test(content) !== /\s$/.test(content) || /\n\s*\n/.test(content)) return false
  }
  if (/\\[a-z]{2}|\\[,;!{}|\\]/i.test(content)) return true
  if (!/[\p{L}\p{N}]/u.test(content) || /["'`;]|->/.test(content)) return false
  const words = content.match(/[\p{L}_]{3,}/gu) ?? []
  return words.length === 0 || (/[=^]/.test(content) && !/[\p{L}]{3,}\s+[\p{L}]{3,}/u.test(content))
}

/** Whether the brackets contain an address, unlike those in `As<Napi::Object>`. */
export const isMeantAddress = ({ text }: Written): boolean =>
  /^<(?:(?:https?|ftp|file|ssh|git|mailto|tel):[^:]|[^:]+@)/i.test(text)

const TAG =
  /^\s*<\/?([a-z][a-z\d]*)(?:\s+(?:[a-z][a-z:-]*\s*=\s*(?:"[^"]*"|'[^']*'|[^\s"'=<>`]+)|open|controls))*\s*\/?>/

/** Whether the text is an HTML tag that is rendered. Components such as `<Button>` and generics aren't. */
export function isDrawnTag({ text, isBeginning }: Written, tags: ReadonlySet<string>): boolean {
  const [, name] = (isBeginning ? /^<\/?([a-z][a-z\d]*)/ : TAG).exec(text) ?? []
  return name ? tags.has(name) : text.trimStart().startsWith('<!--') && tags.has('!--')
}

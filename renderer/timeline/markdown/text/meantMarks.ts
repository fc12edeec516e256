/* Decides whether a character such as an asterisk is Markdown, or just a part of the text around it. */

/**
 * A piece of text that may be markup. `before` and `after` are the characters next to it, empty at the ends
 * of the text. `run` is the word that leads up to it.
 */
export type Written = { text: string; run: string; before: string; after: string; isBeginning: boolean }
/** A pair of marks with the text between them. `before` and `after` are the characters next to the pair. */
type Emphasis = { before: string; content: string; after: string; isStrong: boolean }

/**
 * Matches Chinese, Japanese and Korean letters and punctuation, which often follow a mark without a space.
 */
const CJK =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\u3000-\u303f\uff00-\uffef]/u
const WORD = /[\p{L}\p{N}]/u

/**
 * Whether a pair of marks emphasises its content. Only a whole pair shows that: the `**` in `**A**tomicity` and
 * in `a**2 + b**2` have the same neighbours.
 */
export function isEmphasis(emphasis: Emphasis): boolean {
  const { before, content, after, isStrong } = emphasis
  if (!content || /^\s|\s$/.test(content)) return false
  // Between two equal characters, a mark stands for itself, as in `"**" or "*"` and `src/**/*.ts`.
  if (/["'/:.,|]/.test(before) && before === content[0]) return false
  return isStrong ? isStrongEmphasis(emphasis) : isWeakEmphasis(before, content, after)
}

/** Two asterisks are emphasis, unless they look like powers, file patterns or arguments. */
function isStrongEmphasis({ before, content, after }: Emphasis): boolean {
  // Rejects `2**8 and 2**16` and `f(x)**2 + **kwargs`, but accepts "**Teil**wort" and "HTTP**S**".
  const isInWord = /[\p{L}\p{N})\]]/u.test(before) && !CJK.test(before)
  const isBeforeWord = WORD.test(after) && !CJK.test(after)
  if (isInWord || isBeforeWord) {
    const isWord = /^(?:[\p{L}\p{M}\p{N}'’-]+|`[^`]+`)$/u.test(content)
    if (isInWord && isBeforeWord) return isWord && content.length > 2
    if (isInWord) return isWord || /^[:.]$/.test(content) // As in "**Rye** (new)**:** dark".
    return isWord || (after === 's' && WORD.test(content.at(-1)!))
  }
  if (content.length === 1) return content !== '/'
  // Rejects the patterns `**/api/**`, `src/**, lib/**` and `src/**.ts, !**.log`.
  if (content.startsWith('/') && (content.endsWith('/') || after === '/')) return false
  if (/[/!]/.test(before) && content.startsWith('.')) return false
  if (/^(?:[),;\]}|]|[.:!?]\s)|^[^{]*\}|\{[^}]*$/.test(content)) return false
  return !crossesParenthesis(before, content)
}

/** A single asterisk is common in code, so it is emphasis only between spaces and punctuation of prose. */
function isWeakEmphasis(before: string, content: string, after: string): boolean {
  if (!/^$|[\s([{“‘«¿¡—–|*_~+]/.test(before) && !CJK.test(before)) return false
  const [first, last] = [content[0]!, content.at(-1)!]
  if (/[-./,)\]}=<>&|;:%+]/.test(first) || /[/([{|=<]/.test(last)) return false
  if ((last === ',' && !/\s/.test(after)) || crossesParenthesis(before, content)) return false
  return CJK.test(last) || CJK.test(after) || /^$|[-\s.,;:!?)\]}"'”’»—–…|<*_~+]/.test(after)
}

/**
 * Whether emphasis and parentheses overlap instead of being nested. They do in code such as `int
 * (*bind)(stmt*, int)` and `*a = (Table*)b`.
 */
const crossesParenthesis = (before: string, content: string): boolean =>
  (before === '(' && /^[^()]*\)/.test(content)) || /(?<!:-?)\([^()]*$/.test(content)

/**
 * Whether a backslash is meant to escape Markdown. In a path or a regular expression, it is part of the text.
 */
export function isMeantEscape({ text, run, after }: Written): boolean {
  if (text === '\\\\' && run === '' && WORD.test(after)) return false
  if (/\\[\p{L}\p{N}(]|(?:^|[^\p{L}])[a-z]:$|^\.{1,2}$|[/|^]$/iu.test(run)) return false
  return run === '' || /[\\`*_{}[\]()#+!|<>~$]/.test(text[1]!) || /^\d+$/.test(run)
}

/** Words that formulas contain without a backslash. Any other word is text, such as a variable of a shell. */
const FORMULA_WORDS =
  /(?<!\p{L})(?:log|ln|exp|a?(?:sin|cos|tan)h?|min|max|arg|gcd|lcm|mod|lim|det|dim|sup|inf)(?!\p{L})/gu

/** Whether the text is a formula. None of "$5 and $10", "$HOME/bin:$PATH" and "kill $$" is one. */
export function isFormula({ text, before, after, isBeginning }: Written): boolean {
  if (isBeginning) return /^(?:\$\$|\\\[)\s*$/.test(text)
  const [, fence = '', content = ''] = /^(\$+|\\[([])([^]*?)(?:\$+|\\[)\]])\s*$/.exec(text) ?? []
  if (!content.trim()) return false
  // Rejects "\[ x \] with \( y \)" as a whole, because its first formula already ends at "\]".
  if (fence.startsWith('\\') && content.includes(fence === '\\[' ? '\\]' : '\\)')) return false
  if (/[\p{L}\p{N}$/\\^*}|]/u.test(before) && !CJK.test(before)) return false
  if (/[\p{L}\p{N}$/\\{(]/u.test(after) && !CJK.test(after)) return false
  const isBlock = fence === '$$' || fence === '\\['
  if (!isBlock && (/^\s/.test(content) !== /\s$/.test(content) || /\n\s*\n/.test(content))) return false
  if (!hasOperands(content.trim())) return false
  if (/\\[a-z]{2}|\\[,;!{}|\\]/i.test(content)) return true
  // Ignores the names in subscripts, as in `d_{model}`, and the primes of derivatives.
  const plain = content.replace(/[_^]\{[^{}]*\}|(?<=[\p{L})])'+(?!\p{L})/gu, ' ').replace(FORMULA_WORDS, ' ')
  if (!/[\p{L}\p{N}]/u.test(content) || /["'`;]|->/.test(plain)) return false
  const hasWords = /\p{L}{3}|\p{L}{2}_|_\p{L}{2}/u.test(plain)
  return !hasWords || (plain.includes('=') && !/\p{L}{3}[\s,.:]+\p{L}{3}/u.test(plain))
}

/**
 * Whether each bracket has a partner, and each operator its operands. Code and patterns between two dollar signs
 * are cut off somewhere, so they rarely pass.
 */
function hasOperands(formula: string): boolean {
  const count = (marks: RegExp) => formula.match(marks)?.length ?? 0
  if (count(/(?<!\\)\{/g) !== count(/(?<!\\)\}/g)) return false
  if (count(/[([]/g) !== count(/[)\]]/g) && !formula.includes('\\right')) return false
  // The interval "]a, b[" begins and ends with the wrong bracket.
  if (/^\].*\[$/s.test(formula)) return true
  const begins = /^(?:[,;:.?@&#%!*/)\]}"'`]|[_^](?![{\\]))/.test(formula)
  const ends = /(?:[/&#@%?_^~({[\\]|(?<![_^])[-+*]|[^=<>][=<>])$/.test(formula)
  return !begins && !ends && !/=~|[,;:(]\s*\^(?!\{)|\^[[/.]|(?<![_^])[*+?]\)/.test(formula)
}

/** Whether the brackets contain an address, unlike those in `As<Napi::Object>`. */
export const isMeantAddress = ({ text }: Written): boolean =>
  /^<(?:(?:https?|ftp|file|ssh|git|mailto|tel):[^:]|[^:]+@)/i.test(text)

const TAG =
  /^\s*<\/?([a-z][a-z\d]*)(?:\s+(?:[a-z][a-z:-]*\s*=\s*(?:"[^"]*"|'[^']*'|[^\s"'=<>`{}]+)|open|controls))*\s*\/?>/

/** Whether the text is an HTML tag that is rendered. Components such as `<Button>` and generics aren't. */
export function isDrawnTag({ text, isBeginning }: Written, tags: ReadonlySet<string>): boolean {
  const [, name] = (isBeginning ? /^<\/?([a-z][a-z\d]*)/ : TAG).exec(text) ?? []
  return name ? tags.has(name) : text.trimStart().startsWith('<!--') && tags.has('!--')
}

import { type Selector, type SelectorComponent, transform } from 'lightningcss'
import type { Plugin } from 'vite'

/**
 * Browsers index rules by the class, attribute or tag of the elements that they apply to. Nested rules are
 * compiled to `:is(.a, .b):hover`, which has none of these, so browsers try it on every element. That was a
 * third of all work on styles. This plugin writes such a rule out as `.a:hover, .b:hover`, which matches the
 * same elements with the same specificity.
 */
export function quickSelectors(): Plugin {
  return {
    name: 'quorvane-quick-selectors',
    apply: 'build',
    transform: {
      filter: { id: /\.css$/ },
      handler: (code, id) => ({ code: writeOutSelectors(code, id), map: null }),
    },
  }
}

export function writeOutSelectors(code: string, filename: string): string {
  const visitor = { Selector: writeOut }
  return transform({ filename, code: Buffer.from(code), visitor }).code.toString()
}

const isCombinator = (part: SelectorComponent) =>
  part.type === 'combinator' && part.value !== 'pseudo-element'

function writeOut(selector: Selector): Selector[] | undefined {
  const start = selector.findLastIndex(isCombinator) + 1
  const subject = selector.slice(start)
  if (subject.some(({ type }) => ['class', 'attribute', 'id', 'type', 'nesting'].includes(type)))
    return undefined
  const at = subject.findIndex((part) => part.type === 'pseudo-class' && /^(is|where)$/.test(part.kind))
  const list = subject[at]
  if (list?.type !== 'pseudo-class' || (list.kind !== 'is' && list.kind !== 'where')) return undefined
  if (subject.slice(0, at).some(({ type }) => type === 'pseudo-element')) return undefined
  const { kind, selectors } = list
  // Leave `.a :is(.b .c)` as it is, because `.a .b .c` would match fewer elements: only those whose `.b` is
  // inside the `.a`.
  if (start > 0 && selectors.some((one) => one.some(isCombinator))) return undefined
  const rest = subject.toSpliced(at, 1)
  if (kind === 'where') return rest.length > 0 || start > 0 ? undefined : selectors.map(withoutWeight)

  // `:is()` has the specificity of its most specific selector.
  const weight = Math.max(...selectors.map(weightOf))
  const written = selectors.flatMap((one) => {
    const known = one.findLast(({ type }) => type === 'class' || type === 'attribute')
    const isInSubject = known && one.indexOf(known) > one.findLastIndex(isCombinator)
    const lacking = (weight - weightOf(one)) / CLASS
    if (!Number.isInteger(lacking) || (lacking > 0 && !isInSubject)) return []
    const repeated = Array.from({ length: lacking }, () => known!)
    return [[...selector.slice(0, start), ...one, ...repeated, ...rest]]
  })
  return written.length === selectors.length ? written : undefined
}

/**
 * Turns `:where(.a > .b)` into `:where(.a) > :where(.b)`, so that browsers can skip elements outside an `.a`.
 */
function withoutWeight(selector: Selector): Selector {
  const written: Selector = []
  let compound: Selector = []
  for (const part of [...selector, undefined]) {
    if (part && !isCombinator(part)) compound.push(part)
    else {
      written.push({ type: 'pseudo-class', kind: 'where', selectors: [compound] }, ...(part ? [part] : []))
      compound = []
    }
  }
  return written
}

const CLASS = 1000
const WEIGHTS: Partial<Record<SelectorComponent['type'], number>> = {
  id: CLASS ** 2,
  class: CLASS,
  attribute: CLASS,
  type: 1,
  universal: 0,
  combinator: 0,
}
/**
 * Pseudo-classes that all browsers support. Others must stay inside `:is()`, which ignores unknown ones.
 * Outside, an unknown one would disable the whole rule.
 */
const KNOWN_EVERYWHERE =
  /^(hover|active|focus|focus-visible|focus-within|first-child|last-child|only-child|empty|disabled|checked|root)$/

/**
 * Returns the selector's specificity, or NaN if it contains something that this plugin can't safely rewrite.
 */
function weightOf(selector: Selector): number {
  return selector.reduce((sum, part) => {
    if (part.type !== 'pseudo-class') return sum + (WEIGHTS[part.type] ?? NaN)
    if (part.kind === 'where') return sum
    if (part.kind === 'is' || part.kind === 'not' || part.kind === 'has')
      return sum + Math.max(...part.selectors.map(weightOf))
    return sum + (KNOWN_EVERYWHERE.test(part.kind) ? CLASS : NaN)
  }, 0)
}

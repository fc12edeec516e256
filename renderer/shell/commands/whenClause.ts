export type WhenValues = Readonly<Record<string, boolean | string>>

type Token = { type: 'operator' | 'paren' | 'string' | 'identifier'; value: string }

/**
 * Evaluates the condition of a key binding. Without a condition, returns true. Users write conditions by
 * hand: one that can't be parsed is false, and a missing value counts as false.
 */
export function evaluateWhenClause(clause: string | undefined, context: WhenValues): boolean {
  if (!clause?.trim()) return true
  try {
    return new WhenClauseParser(tokenizeWhenClause(clause), context).parse()
  } catch {
    return false
  }
}

const TOKEN = /^(?:(&&|\|\||==|!=|!)|([()])|"([^"]*)"?|'([^']*)'?|([A-Za-z_][\w.-]*))/

export function tokenizeWhenClause(clause: string): Token[] {
  const tokens: Token[] = []
  for (let rest = clause.trimStart(); rest;) {
    const match = TOKEN.exec(rest)
    if (!match) throw new Error(`Invalid when clause near "${rest}"`)
    const [whole, operator, paren, doubleQuoted, singleQuoted, identifier] = match
    const type = operator ? 'operator' : paren ? 'paren' : identifier ? 'identifier' : 'string'
    tokens.push({ type, value: doubleQuoted ?? singleQuoted ?? whole })
    rest = rest.slice(whole.length).trimStart()
  }
  return tokens
}

/**
 * Evaluates the condition of a key binding while parsing it. The right side of an operator is parsed even if
 * the left side has decided the result, because the parser must get past it.
 */
class WhenClauseParser {
  private readonly tokens: readonly Token[]
  private readonly context: WhenValues
  private index = 0

  constructor(tokens: readonly Token[], context: WhenValues) {
    this.tokens = tokens
    this.context = context
  }

  parse(): boolean {
    return this.parseOr() && this.index >= this.tokens.length
  }

  private parseOr(): boolean {
    let value = this.parseAnd()
    while (this.consume('operator', '||')) value = this.parseAnd() || value
    return value
  }

  private parseAnd(): boolean {
    let value = this.parseNot()
    while (this.consume('operator', '&&')) value = this.parseNot() && value
    return value
  }

  private parseNot(): boolean {
    return this.consume('operator', '!') ? !this.parseNot() : this.parseComparison()
  }

  private parseComparison(): boolean {
    const left = this.parseValue()
    if (this.consume('operator', '==')) return String(left) === String(this.parseValue())
    if (this.consume('operator', '!=')) return String(left) !== String(this.parseValue())
    return Boolean(left)
  }

  private parseValue(): boolean | string {
    if (this.consume('paren', '(')) {
      const value = this.parseOr()
      return this.consume('paren', ')') && value
    }
    const token = this.tokens[this.index++]
    if (token?.type === 'string') return token.value
    if (token?.type !== 'identifier' || !Object.hasOwn(this.context, token.value)) return false
    return this.context[token.value] ?? false
  }

  private consume(type: Token['type'], value: string): boolean {
    const token = this.tokens[this.index]
    if (token?.type !== type || token.value !== value) return false
    this.index++
    return true
  }
}

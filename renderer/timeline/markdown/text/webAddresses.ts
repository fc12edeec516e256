/**
 * Matches a web address. Chinese, Japanese and Korean letters and punctuation end it, because they often
 * follow an address without a space.
 */
const ADDRESS =
  /(?<![a-z\d_])(?:https?:\/\/|www\.(?=[\w-]+\.)|localhost:(?=\d))[^\s<>"`{}|\\^\u3000-\u30ff\u3400-\u9fff\uac00-\ud7af\uff00-\uffef]+/giu
const MAIL = /(?<![\w+.@/:-])[\w+.-]+@[\w-]+(?:\.[\w-]+)*\.[a-z]{2,}(?![\w@:/-]|\.\w)/gi
const PAIRS: Record<string, string> = { ')': '(', ']': '[' }

export type AddressPiece = { text: string; url?: string }

/** Splits a text at its web addresses, and at email addresses with `withMail`. */
export function splitAtAddresses(text: string, { withMail = false } = {}): AddressPiece[] {
  const found = [...text.matchAll(ADDRESS)].map(({ 0: written, index }) => {
    const address = withoutSentenceEnd(written)
    return {
      index,
      text: address,
      url: /^http/i.test(address) ? address : `http${/^w/i.test(address) ? 's' : ''}://${address}`,
    }
  })
  if (withMail && text.includes('@')) {
    for (const { 0: address, index } of text.matchAll(MAIL)) {
      const isInside = found.some((other) => index >= other.index && index < other.index + other.text.length)
      if (!isInside) found.push({ index, text: address, url: `mailto:${address}` })
    }
    found.sort((a, b) => a.index - b.index)
  }
  const pieces: AddressPiece[] = []
  let end = 0
  for (const { index, text: address, url } of found) {
    if (!/^(?:https?:\/\/|mailto:)[^/]*[\p{L}\p{N}]/iu.test(url)) continue
    if (index > end) pieces.push({ text: text.slice(end, index) })
    pieces.push({ text: address, url })
    end = index + address.length
  }
  return end < text.length || end === 0 ? [...pieces, { text: text.slice(end) }] : pieces
}

/**
 * Removes what belongs to the sentence around an address, and not to the address itself. "(see
 * https://a.dev/b_(c))." ends with a bracket that belongs to the address, one that doesn't, and a full stop.
 */
function withoutSentenceEnd(written: string): string {
  let end = written.length
  for (; end > 0; end--) {
    const last = written[end - 1]!
    const opening = PAIRS[last]
    if (opening ? count(written, opening, end) >= count(written, last, end) : !/[.,:;!?'*_~…’”]/.test(last))
      break
  }
  return written.slice(0, end)
}

function count(text: string, character: string, end: number): number {
  let total = 0
  for (let at = text.indexOf(character); at >= 0 && at < end; at = text.indexOf(character, at + 1)) total++
  return total
}

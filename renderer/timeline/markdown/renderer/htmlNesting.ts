const VOID_ELEMENTS = new Set(
  'area base br col embed hr img input link meta param source track wbr'.split(' '),
)
const TAG = /<!--[\s\S]*?(?:-->|$)|<(\/?)([a-z][\w:-]*)(?=[\s/>])[^<>]*>/gi

/** Returns the tags of raw HTML that open (+1) or close (-1) an element. */
export function nestingSteps(html: string): { name: string; step: 1 | -1 }[] {
  return [...html.matchAll(TAG)].flatMap(([tag, slash, written]) => {
    const name = written?.toLowerCase()
    return !name || VOID_ELEMENTS.has(name) || tag.endsWith('/>') ? [] : { name, step: slash ? -1 : 1 }
  })
}

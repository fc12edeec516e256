import { fitsBytes } from '../../../contracts/records/extensions/mcpAppResource.ts'

/** Without an origin, reading cookies or databases throws, and many libraries do so as they start. */
const STORAGE_GUARD =
  `<script>if(origin==="null"){Object.defineProperty(document,"cookie",{get:()=>"",set(){}});` +
  `Object.defineProperty(window,"indexedDB",{value:undefined})}</script>`

export function hardenMcpAppHtml(html: string): string {
  const [start] = /^(?:\s|<!--[\s\S]*?-->|<!doctype[^>]*>|<(?:html|head)(?:\s[^>]*)?>)*/i.exec(html)!
  const hardened = start + STORAGE_GUARD + html.slice(start.length)
  return fitsBytes(hardened) ? hardened : html
}

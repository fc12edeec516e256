import guard from './htmlVisualGuard.js?raw'

/** Without an origin, reading cookies or databases throws, and many libraries do so as they start. */
const STORAGE_GUARD =
  `if(origin==="null"){Object.defineProperty(document,"cookie",{get:()=>"",set(){}});` +
  `Object.defineProperty(window,"indexedDB",{value:undefined})}`

/** An app reaches the sites that it names, and no other: that also takes its frames, unless it names sites for those. */
export function hardenMcpAppHtml(html: string, { showsSites }: { showsSites: boolean }): string {
  const [start] = /^(?:\s|<!--[\s\S]*?-->|<!doctype[^>]*>|<(?:html|head)(?:\s[^>]*)?>)*/i.exec(html)!
  const rest = html.slice(start.length)
  return showsSites
    ? `${start}<script>${STORAGE_GUARD}</script>${rest}`
    : `${start}<script>{${STORAGE_GUARD}\n${guard}}</script>${withoutHiddenShadows(rest)}`
}

/** The guard isn't told of frames in shadows that stand in the markup. */
export const withoutHiddenShadows = (html: string) => html.replace(/shadowroot(?=mode)/gi, 'shadowroot-')

import guard from './htmlVisualGuard.js?raw'

/**
 * Gives an app without an origin empty cookies and no databases. Reading them would throw an error there, and
 * many libraries do so when they start.
 */
const STORAGE_GUARD =
  `if(origin==="null"){Object.defineProperty(document,"cookie",{get:()=>"",set(){}});` +
  `Object.defineProperty(window,"indexedDB",{value:undefined})}`

/**
 * Prepares an app's HTML. Removes WebRTC and frames, with which the app could reach sites that it doesn't
 * declare. If the app declares sites for its frames, it keeps both.
 */
export function hardenMcpAppHtml(html: string, { showsSites }: { showsSites: boolean }): string {
  const [start] = /^(?:\s|<!--[\s\S]*?-->|<!doctype[^>]*>|<(?:html|head)(?:\s[^>]*)?>)*/i.exec(html)!
  const rest = html.slice(start.length)
  return showsSites
    ? `${start}<script>${STORAGE_GUARD}</script>${rest}`
    : `${start}<script>{${STORAGE_GUARD}\n${guard}}</script>${withoutHiddenShadows(rest)}`
}

/**
 * Disables shadow roots that are declared in the HTML, because `htmlVisualGuard.js` can't remove frames from
 * them.
 */
export const withoutHiddenShadows = (html: string) => html.replace(/shadowroot(?=mode)/gi, 'shadowroot-')

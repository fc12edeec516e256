import {
  buildMcpAppAllowlist,
  buildMcpAppCsp,
  MCP_APP_GUARD_MAX_BYTES,
  MCP_APP_RESOURCE_MAX_BYTES,
  MCP_APP_SANDBOX_PATH,
  SANDBOX_METHODS,
  SANDBOX_PROXY_READY,
  SANDBOX_RESOURCE_READY,
  sanitizeMcpAppCsp,
} from '../../renderer/contracts/wire/sandboxPage.ts'
import { HostError } from '../http/hostError.ts'
import { get, RawAnswer } from '../http/route.ts'

/** Gets HTML from its parent window, runs it in an inner frame, and relays messages between the two. */
const MCP_APP_SANDBOX_PROXY_HTML = `<!doctype html>
<html><head><meta charset="utf-8"><meta name="viewport" content="width=device-width,initial-scale=1">
<meta name="color-scheme" content="light dark">
<style>html,body,iframe{display:block;width:100%;height:100%;margin:0;border:0;overflow:hidden}</style>
</head><body><script>
const parentOrigin = new URLSearchParams(location.hash.slice(1)).get('parent')
const toParent = (message) => parent.postMessage(message, parentOrigin === 'null' ? '*' : parentOrigin)
let inner
function relay({ source, origin, data }) {
  const isOurs = String(data?.method).startsWith('${SANDBOX_METHODS}')
  if (inner && source === inner.contentWindow && origin === 'null' && !isOurs) return toParent(data)
  if (source !== parent || origin !== parentOrigin) return
  if (!isOurs) return inner?.contentWindow.postMessage(data, '*')
  const html = data.params?.html
  if (inner || data.method !== '${SANDBOX_RESOURCE_READY}' || typeof html !== 'string') return
  if (new Blob([html]).size > ${MCP_APP_RESOURCE_MAX_BYTES + MCP_APP_GUARD_MAX_BYTES}) return
  inner = Object.assign(document.createElement('iframe'), { sandbox: 'allow-scripts', referrerPolicy: 'no-referrer', srcdoc: html })
  document.body.append(inner)
}
if (parent !== window && parentOrigin) {
  addEventListener('message', relay)
  toParent({ jsonrpc: '2.0', method: '${SANDBOX_PROXY_READY}' })
}
</script></body></html>`

/**
 * Needs no login: the page contains no data, and its security policy isolates it from the host's other pages,
 * however it is opened.
 */
export const sandboxPageRoute = get(MCP_APP_SANDBOX_PATH, 'open', ({ query }) => {
  const domains = sanitizeMcpAppCsp(parseDeclared(query.get('csp') ?? '{}'))
  return new RawAnswer(MCP_APP_SANDBOX_PROXY_HTML, {
    'content-type': 'text/html; charset=utf-8',
    'content-security-policy': buildMcpAppCsp(domains),
    // A page that may embed whole sites can leak data to them in any case. So only restrict the connections
    // of other pages.
    ...(!domains.frameDomains?.length && { 'connection-allowlist': buildMcpAppAllowlist(domains) }),
    'referrer-policy': 'no-referrer',
    'cache-control': 'no-store',
  })
})

function parseDeclared(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    throw new HostError(400, 'invalid_query', 'The domains of the page are not written as JSON.')
  }
}

import type { ClientContext } from '../../contracts/records/threads/threadInput.ts'

type Tab = { id?: number; title?: unknown; url?: unknown }
type ExtensionWindows = {
  windows?: { getCurrent?: () => Promise<{ id?: unknown }> }
  tabs?: { query?: (query: { active: true; windowId: number }) => Promise<Tab[]> }
}

const PATIENCE_MS = 500
const MAX_TITLE = 300
const MAX_URL = 2048

/** Describes the web page beside the side panel to the agent. Empty if the browser doesn't answer. */
export async function readBrowserFocus(): Promise<ClientContext> {
  const silence = new Promise<undefined>((resolve) => setTimeout(() => resolve(undefined), PATIENCE_MS))
  const tab = await Promise.race([readActiveTab(), silence]).catch(() => undefined)
  return { browserFocus: tab ? { activeTab: tab } : {} }
}

async function readActiveTab() {
  const { windows, tabs } = ((globalThis as { chrome?: ExtensionWindows }).chrome ?? {}) as ExtensionWindows
  if (!windows?.getCurrent || !tabs?.query) return undefined
  const { id: windowId } = await windows.getCurrent()
  if (typeof windowId !== 'number') return undefined
  const [tab] = await tabs.query({ active: true, windowId })
  if (!tab || !Number.isSafeInteger(tab.id) || tab.id! < 0) return undefined
  const [title, url] = [cleanTitle(tab.title), cleanUrl(tab.url)]
  return { tabId: tab.id!, ...(title && { title }), ...(url && { url }) }
}

/** Removes characters that could hide or reorder what the user sees of a title. */
export function cleanTitle(title: unknown): string | undefined {
  if (typeof title !== 'string') return undefined
  // oxlint-disable-next-line no-control-regex -- These are what must go.
  const text = title
    .replace(/[\u0000-\u001f\u007f-\u009f\u061c\u200e\u200f\u2028-\u202e\u2066-\u2069]/g, ' ')
    .trim()
  return text.length > MAX_TITLE ? `${text.slice(0, MAX_TITLE - 1)}…` : text || undefined
}

/** Removes the query and the fragment, which often contain private data. */
export function cleanUrl(address: unknown): string | undefined {
  if (typeof address !== 'string' || !URL.canParse(address)) return undefined
  const { protocol, origin, pathname } = new URL(address)
  if (protocol !== 'http:' && protocol !== 'https:') return undefined
  const page = origin + pathname
  return page.length > MAX_URL ? origin : page
}

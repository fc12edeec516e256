import { MCP_APP_RESOURCE_MAX_BYTES } from '../../../contracts/wire/sandboxPage.ts'
import bridge from './htmlVisualBridge.js?raw'
import guard from './htmlVisualGuard.js?raw'
import { withoutHiddenShadows } from './hardenMcpAppHtml.ts'
import { fitsBytes } from '../../../contracts/records/extensions/mcpAppResource.ts'

export const MIN_VISUAL_HEIGHT = 80
export const MAX_VISUAL_HEIGHT = 2000
const BRIDGE_BUDGET_BYTES = 8192

const THEME_VARIABLES =
  'background foreground surface surface-secondary muted border accent accent-foreground success warning danger font-sans font-mono'
    .split(' ')
    .map((name) => `--${name}`)

/** The app's theme, in the format in which a page receives it. */
export type HtmlVisualTheme = { theme: 'light' | 'dark'; styles: { variables: Record<string, string> } }

export const fitsHtmlVisualSource = (html: string): boolean =>
  fitsBytes(html, MCP_APP_RESOURCE_MAX_BYTES - BRIDGE_BUDGET_BYTES)

export function buildHtmlVisualDocument(html: string, theme: HtmlVisualTheme): string {
  const context = JSON.stringify(theme).replaceAll('<', '\\u003c')
  return `<!doctype html><script>{\n${guard}}\n((initialContext) => {\n${bridge}})(${context})</script>${withoutHiddenShadows(html)}`
}

/**
 * Returns the theme's colours and fonts as CSS variables. Themes come from files, so this leaves out values
 * that could add other styles to the page.
 */
export function readHtmlVisualTheme(): HtmlVisualTheme {
  const style = getComputedStyle(document.documentElement)
  const variables = THEME_VARIABLES.map((name) => {
    // A page's background must match the colour behind the page.
    const value = style.getPropertyValue(name === '--background' ? '--content-background' : name)
    return [name, value.replace(/\s+/g, ' ').trim()] as const
  }).filter(([, value]) => /^[^;{}<>\\]{1,256}$/.test(value))
  return {
    theme: style.colorScheme === 'light' ? 'light' : 'dark',
    styles: { variables: Object.fromEntries(variables) },
  }
}

import type { Plugin } from 'vite'

/**
 * Turns the page's style sheets into preloads, so that they don't delay the first paint.
 * `boot/page/loadStyles.ts` applies them.
 */
export function pageStyles(): Plugin {
  return {
    name: 'quorvane-page-styles',
    transformIndexHtml: {
      order: 'post',
      handler: (html, { path }) =>
        path === '/index.html'
          ? html.replaceAll('<link rel="stylesheet"', '<link rel="preload" as="style"')
          : html,
    },
  }
}

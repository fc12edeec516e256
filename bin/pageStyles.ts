import type { Plugin } from 'vite'

/** Leaves the page's styles to `boot/page/loadStyles.ts`, so that they don't delay the first paint. */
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
